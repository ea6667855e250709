import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { enterPhoneInputTool, recordPhoneInputTool } from '../recordings/recording-tools.ts';
import { connectPhoneTool, disconnectPhoneTool, listPhonesTool, pairPhoneTool } from './connection-tools.ts';
import { phoneFilesTool } from './files-tool.ts';
import { readPhoneTool, screenshotPhoneTool } from './look-tools.ts';
import {
  installOnPhoneTool,
  phoneAppsTool,
  phoneEmulatorTool,
  phoneLogTool,
  phoneSettingTool,
  phoneStatusTool,
} from './maintenance-tools.ts';
import { openOnPhoneTool } from './open-tool.ts';
import { sayOnPhoneTool } from './say-tool.ts';
import { pressPhoneKeyTool, swipePhoneTool, tapPhoneTool, typeOnPhoneTool } from './touch-tools.ts';
import { waitOnPhoneTool } from './wait-tool.ts';

export const phoneTools: ToolDefinition[] = [
  phoneStatusTool,
  installOnPhoneTool,
  phoneSettingTool,
  phoneAppsTool,
  phoneLogTool,
  phoneEmulatorTool,
  listPhonesTool,
  pairPhoneTool,
  connectPhoneTool,
  disconnectPhoneTool,
  screenshotPhoneTool,
  readPhoneTool,
  tapPhoneTool,
  swipePhoneTool,
  typeOnPhoneTool,
  pressPhoneKeyTool,
  openOnPhoneTool,
  sayOnPhoneTool,
  waitOnPhoneTool,
  phoneFilesTool,
  recordPhoneInputTool,
  enterPhoneInputTool,
];
