import { describeMediaTool } from './describe-media-tool.ts';
import { listenTool } from './listen/listen-tool.ts';
import { lookTool } from './look-at-video-tool.ts';
import { searchMediaTool } from './search-media-tool.ts';
import { segmentsTool } from './segments-tool.ts';
import { transcribeTool } from './transcribe-tool.ts';
import { viewTool } from './view-picture-tool.ts';

export const mediaTools = [
  searchMediaTool,
  describeMediaTool,
  transcribeTool,
  lookTool,
  viewTool,
  listenTool,
  segmentsTool,
];
