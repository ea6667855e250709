import { is } from '../../../common/fields/is.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { guarded } from '../../storage/log/log.ts';
import { defineTool } from '../define-tool.ts';
import { learnTool } from '../offer/learned-tools.ts';
import { reversibleEffect } from '../tool-effect.ts';
import { errorResult } from '../tool-result.ts';
import { toolNameOf } from '../wire-names.ts';
import { listCompanies } from './companies.ts';

export const callThroughTool = defineTool({
  name: 'tools.call',
  description: 'Calls any of my tools by its name. tools.find shows the arguments it takes.',
  fields: {
    name: is.text(120).about('Such as "files.read".'),
    args: is.object().maybe().about("The tool's arguments."),
    company: is.text(1024).maybe().about('Another company on this PC: its name or folder from companies.list.'),
    device: is.integer(1).maybe().about("A PC's number (legend, devices.list); default the PC I work on."),
  },
  category: 'think',
  needs: {},
  hideArgs: ['args'],
  refusedNow: ({ services }, { name }) =>
    toolNameOf(services.tools, name) === 'tools.call'
      ? 'tools.call does not call itself: name is the tool I want to run.'
      : undefined,
  describe: ({ name }) => reversibleEffect(`Call ${name}`),
  async run({ name: spelled, args, company, device }, context) {
    const { services, agent, callId } = context;
    if (company) {
      const isKnown = listCompanies(services.host.app).some(({ id, label, folder }) =>
        [id, label, folder].includes(company),
      );
      if (!isKnown) return errorResult('There is no company with this id on this PC (companies.list).');
      refuseNotBuilt('tool calls in another company');
    }
    const name = toolNameOf(services.tools, spelled);
    const result = await services.tools.call(name, device ? { ...args, device } : args, context, callId);
    if (!result.isError) guarded(services.log, 'tool not learned', () => learnTool(services, agent.id, name));
    return result;
  },
});
