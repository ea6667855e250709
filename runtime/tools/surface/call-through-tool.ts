import { is } from '../../../common/fields/is.ts';
import type { JsonObject } from '../../../common/json.ts';
import { guarded } from '../../../machine/log/log.ts';
import { refusedToColleagues } from '../../visibility/colleague-turn.ts';
import { personName } from '../../visibility/member-names.ts';
import { defineTool } from '../define-tool.ts';
import { learnTool } from '../offer/learned-tools.ts';
import { callInCompany } from '../remote/call-in-company.ts';
import type { ToolContext } from '../tool-context.ts';
import { reversibleEffect } from '../tool-effect.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { toolNameOf } from '../wire-names.ts';
import { stepInCompany } from './step-in-company.ts';

export const callThroughTool = defineTool({
  name: 'tools.call',
  description: 'Calls any of my tools by its name. tools.find shows the arguments it takes.',
  direct: ['always'],
  fields: {
    name: is.text(120).about('Such as "files.read".'),
    args: is.object().maybe().about("The tool's arguments."),
    company: is.text(1024).maybe().about('Another company on this PC: its name or folder from companies.list.'),
    device: is.integer(1).maybe().about("A PC's number (legend, devices.list); default the PC I work on."),
  },
  category: 'think',
  does: 'reads',
  shows: 'theirs',
  needs: {
    more: ({ name, args, company }, context) => (company ? stepInCompany({ name, args, company }, context).needs : []),
  },
  hideArgs: ['args'],
  refusedNow(context, { name, company }) {
    const { services, fromPc } = context;
    const called = toolNameOf(services.tools, name);
    if (called === 'tools.call') return 'tools.call does not call itself: name is the tool I want to run.';
    if (!company) return undefined;
    if (fromPc) return 'A call that came from another company or PC takes no further company.';
    const refused = refusedToColleagues(context);
    if (refused) return refused;
    const { personal } = services.tools.get(called)?.needs ?? {};
    return services.security.current().mode === 'trust' ? undefined : personal?.(personName(services));
  },
  describe: ({ name, args, company }, context) =>
    company ? stepInCompany({ name, args, company }, context).effect : reversibleEffect(`Call ${name}`),
  run({ name: spelled, args: given, company, device }, context) {
    const args = device ? { ...given, device } : (given ?? {});
    return company ? callInCompany(company, spelled, args, context) : callHere(spelled, args, context);
  },
});

async function callHere(spelled: string, args: JsonObject, context: ToolContext): Promise<ToolCallResult> {
  const { services, agent, callId } = context;
  const name = toolNameOf(services.tools, spelled);
  const result = await services.tools.call(name, args, context, callId);
  if (!result.isError) guarded(services.log, 'tool not learned', () => learnTool(services, agent.id, name));
  return result;
}
