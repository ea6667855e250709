import { describeMediaTool } from './describe-media-tool.ts';
import { listenTool } from './listen/listen-tool.ts';
import { lookAtVideoTool } from './look-at-video-tool.ts';
import { searchMediaTool } from './search-media-tool.ts';
import { segmentsTool } from './segments-tool.ts';
import { transcribeTool } from './transcribe-tool.ts';
import { viewPictureTool } from './view-picture-tool.ts';

export const mediaTools = [
  searchMediaTool,
  describeMediaTool,
  transcribeTool,
  lookAtVideoTool,
  viewPictureTool,
  listenTool,
  segmentsTool,
];
