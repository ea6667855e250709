import { inviteTool } from './invite-tool.ts';
import { leaveTool } from './leave-tool.ts';
import { lookAtSharedScreenTool } from './look-at-shared-screen-tool.ts';
import { ringTool } from './ring-tool.ts';
import { sayTool } from './say-tool.ts';

export const callTools = [ringTool, sayTool, inviteTool, leaveTool, lookAtSharedScreenTool];
