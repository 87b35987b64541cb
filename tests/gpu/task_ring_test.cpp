#include "gpu/task_ring.h"

#include "sim/testing.h"

namespace BRIVO {
namespace {

using Queue = DeviceTaskRing::Queue;
using testing::ElementsAre;

struct TaskRingTest : testing::Test {
    struct Task {
        TaskRingTest& test;
        std::string name;
    };

    bool Post(Queue queue, const char* name) {
        auto* task = new Task{*this, name};
        const bool isAccepted = ring.RequestDeviceTask(queue, Note<'+'>, Note<'-'>, task);
        if (!isAccepted) delete task;
        return isAccepted;
    }
    // Notes that the task ran or was discarded.
    template <char Sign>
    static void Note(void* context) {
        const std::unique_ptr<Task> task(static_cast<Task*>(context));
        task->test.notes.push_back(Sign + task->name);
    }

    sim::Runtime runtime;
    std::vector<std::string> notes;
    DeviceTaskRing ring{runtime.coreLayerCallbacks, runtime.NewHandle()};
};

TEST_F(TaskRingTest, RunsCompilesFirst) {
    EXPECT_FALSE(Post(Queue::Ordinary, "too early"));
    ring.SetMode(0);
    EXPECT_TRUE(Post(Queue::Ordinary, "a"));
    EXPECT_TRUE(Post(Queue::Ordinary, "b"));
    EXPECT_TRUE(Post(Queue::Compile, "c"));
    runtime.RunBackgroundWork();
    EXPECT_THAT(notes, ElementsAre("+c", "+a", "+b"));

    Post(Queue::Ordinary, "d");
    runtime.DiscardBackgroundWork();
    EXPECT_EQ(notes.back(), "-d");
}

TEST_F(TaskRingTest, NeverRunsARefusedTask) {
    ring.SetMode(1);
    Post(Queue::Ordinary, "a");
    runtime.background = sim::Runtime::Background::Refuse;
    EXPECT_FALSE(Post(Queue::Ordinary, "b"));
    runtime.RunBackgroundWork();
    EXPECT_THAT(notes, ElementsAre("+a"));
}

// While the runtime refuses a task, it may call back for another one that it has accepted. That callback
// takes the next task, which may be the refused one.
TEST_F(TaskRingTest, CallsOneRoutineOfEachTaskWhenARefusalComesLate) {
    ring.SetMode(0);
    Post(Queue::Ordinary, "a");
    static sim::Runtime* current;
    current = &runtime;
    runtime.coreLayerCallbacks.QueueBackgroundWork = [](auto...) {
        current->RunBackgroundWork();
        return E_FAIL;
    };
    EXPECT_TRUE(Post(Queue::Compile, "b"));
    EXPECT_THAT(notes, ElementsAre("+b", "-a"));
}

TEST_F(TaskRingTest, DiscardsWhatIsLeftAtTheEnd) {
    {
        DeviceTaskRing shortLived(runtime.coreLayerCallbacks, 0);
        shortLived.SetMode(0);
        runtime.coreLayerCallbacks.QueueBackgroundWork = [](auto...) { return S_OK; };
        shortLived.RequestDeviceTask(Queue::Ordinary, nullptr, Note<'-'>, new Task{*this, "a"});
    }
    EXPECT_THAT(notes, ElementsAre("-a"));
}

}  // namespace
}  // namespace BRIVO
