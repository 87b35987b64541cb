// Writes `size` flags: for the columns of a padded input, then for its rows. Those of the input itself are 1.

__attribute__((reqd_work_group_size(16, 1, 1)))
__kernel void vector_mask(__global MASK_TYPE* mask, uint size, uint columnStart, uint columnEnd, uint rowStart,
                          uint rowEnd, uint outputOffset) {
    const uint i = get_global_id(0);
    if (i < size) mask[outputOffset + i] = (i >= columnStart && i < columnEnd) || (i >= rowStart && i < rowEnd);
}
