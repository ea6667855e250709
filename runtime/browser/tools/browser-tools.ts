import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { actTool, batchTool } from '../act/act-tools.ts';
import { hasBrowser } from '../sessions/browser-program.ts';
import { waitTool } from '../waits/wait-tool.ts';
import { evalTool } from './eval-tool.ts';
import { consoleTool, networkTool } from './log-tools.ts';
import { openTool } from './open-tool.ts';
import { extractTool, findOnPageTool, screenshotTool, snapshotTool } from './read-tools.ts';
import { saveTotpTool } from './save-totp-tool.ts';
import { saveShownSecretTool } from './secret-tools.ts';
import { showTool } from './show-tool.ts';
import { tabsTool } from './tabs-tool.ts';

const reading: ToolDefinition[] = [
  openTool,
  snapshotTool,
  screenshotTool,
  extractTool,
  tabsTool,
  findOnPageTool,
  consoleTool,
  networkTool,
  evalTool,
  waitTool,
];
const tools: ToolDefinition[] = [...reading.map(unlessTaken), actTool, batchTool, saveShownSecretTool, saveTotpTool];

/** For an agent's own browser, where the PC has a program for it. */
export const browserTools = tools.map(withBrowser);
export const showBrowserTool = withBrowser(showTool);

/** What a tool read while a person took the browser over is theirs. */
function unlessTaken(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    async run(args, context) {
      const result = await tool.run(args, context);
      context.services.browsers.takeovers.guard(context.agent.id);
      return result;
    },
  };
}

function withBrowser(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    worksWhen: {
      here: (services) => hasBrowser(services) && tool.worksWhen?.here(services) !== false,
      why: (name) =>
        tool.worksWhen?.why?.(name) ?? 'This PC has no Google Chrome, Microsoft Edge or Chromium for my own browser.',
    },
  };
}
