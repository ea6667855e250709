import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { appStatusFacts } from './app-status-facts.ts';
import { appStatusText } from './app-status-text.ts';

export const appStatusTool = defineTool({
  name: 'app.status',
  description:
    "Shows this app's state: agents, accounts, models, linked PCs, phones and bridges. It is the one-call overview; devices.list, models.list and spaces.list hold the detail.",
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'inside',
  needs: {},
  describe: () => reversibleEffect("Read the app's state"),
  run(_, { services }) {
    const facts = appStatusFacts(services);
    return { ...textResult(appStatusText(facts) || "The app's state could not be read right now."), structured: facts };
  },
});
