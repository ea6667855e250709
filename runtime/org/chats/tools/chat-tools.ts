import { listChatsTool } from './list-tool.ts';
import { createChatTool, directChatTool } from './open-tools.ts';
import { deleteMessageTool, editMessageTool } from './own-message-tools.ts';
import { readChatTool } from './read-tool.ts';
import { searchChatsTool } from './search-tool.ts';
import { sendChatTool } from './send-tool.ts';
import { updateChatTool } from './update/update-tool.ts';

export const chatTools = [
  readChatTool,
  listChatsTool,
  searchChatsTool,
  createChatTool,
  directChatTool,
  updateChatTool,
  editMessageTool,
  deleteMessageTool,
  sendChatTool,
];
