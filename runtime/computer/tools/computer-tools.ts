import { privateInputTools } from '../windows/private-input/private-input-tools.ts';
import { actTool } from './act-tool.ts';
import { batchTool } from './batch-tool.ts';
import { keyTool, typeTool } from './key-tools.ts';
import { screenshotTool, windowsTool } from './look-tools.ts';
import { clickTool, dragTool, scrollTool } from './pointer-tools.ts';
import { atScreen } from './screen-tool.ts';
import { uiTreeTool } from './tree-tool.ts';
import { waitTool } from './wait-tool.ts';

/** For this PC's screen, mouse and keyboard. */
export const computerTools = [
  screenshotTool,
  windowsTool,
  uiTreeTool,
  actTool,
  clickTool,
  typeTool,
  keyTool,
  scrollTool,
  dragTool,
  waitTool,
  batchTool,
  ...privateInputTools,
].map(atScreen);
