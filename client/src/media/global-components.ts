import CoverField from './covers/CoverField.vue'
import DragFile from './dragging/DragFile.vue'
import DropZone from './dragging/DropZone.vue'
import UploadFiles from './import/UploadFiles.vue'
import AnimatedCounter from './tasks/AnimatedCounter.vue'
import TaskTracker from './tasks/TaskTracker.vue'
import FullscreenView from './viewer/FullscreenView.vue'
import MediaContent from './viewer/MediaContent.vue'

/** What the media room gives to every template. */
export const mediaComponents = {
  AnimatedCounter,
  CoverField,
  DragFile,
  DropZone,
  FullscreenView,
  MediaContent,
  TaskTracker,
  UploadFiles,
}
