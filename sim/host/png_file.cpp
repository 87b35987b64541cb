#include "sim/host/png_file.h"

#include <png.h>

namespace frame {

namespace {

constexpr u32 Zoom = 4;
constexpr u32 Gap = 2;  // in pixels, before zooming

void Paste(Picture& sheet, u32 left, const Picture& picture) {
    for (u32 y = 0; y < picture.height * Zoom; ++y) {
        for (u32 x = 0; x < picture.width * Zoom; ++x)
            sheet.At(left * Zoom + x, y) = picture.At(x / Zoom, y / Zoom);
    }
}

}  // namespace

bool WritePng(const std::string& path, const Picture& left, const Picture& right) {
    Picture sheet{(left.width + Gap + right.width) * Zoom, left.height * Zoom};
    sheet.pixels.resize(sheet.width * sheet.height, Transparent);
    Paste(sheet, 0, left);
    Paste(sheet, left.width + Gap, right);

    png_image image{.version = PNG_IMAGE_VERSION,
                    .width = sheet.width,
                    .height = sheet.height,
                    .format = PNG_FORMAT_RGBA};
    return png_image_write_to_file(&image, path.c_str(), 0, sheet.pixels.data(), 0, nullptr) != 0;
}

}  // namespace frame
