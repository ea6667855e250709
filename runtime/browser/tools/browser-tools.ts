import { allowsElsewhere } from '../../tools/offer/availability.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { actTool, batchTool } from '../act/act-tools.ts';
import { waitTool } from '../waits/wait-tool.ts';
import { whyNoBrowser } from '../why-no-browser.ts';
import { evalTool } from './eval-tool.ts';
import { consoleTool, networkTool } from './log-tools.ts';
import { openTool } from './open-tool.ts';
import { extractTool, findOnPageTool, screenshotTool, snapshotTool } from './read-tools.ts';
import { saveTotpTool } from './save-totp-tool.ts';
import { saveShownSecretTool } from './secret-tools.ts';
import { showTool } from './show-tool.ts';
import { tabsTool } from './tabs-tool.ts';

const tools: ToolDefinition[] = [
  openTool,
  snapshotTool,
  actTool,
  batchTool,
  screenshotTool,
  extractTool,
  tabsTool,
  findOnPageTool,
  consoleTool,
  networkTool,
  evalTool,
  waitTool,
  saveShownSecretTool,
  saveTotpTool,
];

/** For an agent's own browser and the person's, where the PC has a program for them. */
export const browserTools = tools.map(withBrowser);
export const showBrowserTool = withBrowser(showTool);

function withBrowser(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    direct: ['browser', ...(tool.direct ?? [])],
    worksWhen: {
      here: (services) => whyNoBrowser(services) === undefined && tool.worksWhen?.here(services) !== false,
      elsewhere: (services) => allowsElsewhere(services, tool),
      // Without a browser, a tool's own reason would point to others that don't work either.
      why: (name, services) => whyNoBrowser(services) ?? tool.worksWhen?.why?.(name, services) ?? '',
    },
  };
}
