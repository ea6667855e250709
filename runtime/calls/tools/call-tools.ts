import { inviteTool } from './invite-tool.ts';
import { leaveTool } from './leave-tool.ts';
import { lookTool } from './look-at-shared-screen-tool.ts';
import { ringTool } from './ring-tool.ts';
import { sayTool } from './say-tool.ts';

export const callTools = [ringTool, sayTool, inviteTool, leaveTool, lookTool];
