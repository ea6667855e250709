import { isAbsolute, join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { is } from '../../../common/fields/is.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { guarded } from '../../../machine/log/log.ts';
import { refusedToColleagues } from '../../visibility/colleague-turn.ts';
import { personName } from '../../visibility/member-names.ts';
import { defineTool } from '../define-tool.ts';
import { givenText } from '../given-text.ts';
import { learnTool } from '../offer/learned-tools.ts';
import { checkArguments } from '../pipeline/check-arguments.ts';
import { stepNeeds } from '../pipeline/step-needs.ts';
import { unsaidArguments } from '../pipeline/unsaid-arguments.ts';
import { callInCompany, findCompany } from '../remote/call-in-company.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import { reversibleEffect, type ToolEffect } from '../tool-effect.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { toolNameOf } from '../wire-names.ts';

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
    byOt: ['companies.tool'],
  },
  hideArgs: ['args'],
  refusedToGuests: ({ company }) => company && 'A call that came from another company or PC takes no further company.',
  refusedNow(context, { name, company }) {
    const { services } = context;
    const called = toolNameOf(services.tools, name);
    if (called === 'tools.call') return 'tools.call does not call itself: name is the tool I want to run.';
    if (!company) return undefined;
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

/** Models also write them beside the name, or call them "arguments". */
export function withArgsInPlace(given: unknown): unknown {
  if (!isPlainObject(given) || given.args !== undefined) return given;
  const { name, company, device, arguments: named, ...beside } = given;
  const isBeside = Object.keys(beside).length > 0;
  if (isBeside && named !== undefined) return given;
  return dropUndefined({ name, company, device, args: isBeside ? beside : named });
}

async function callHere(spelled: string, args: JsonObject, context: ToolContext): Promise<ToolCallResult> {
  const { services, agent, callId } = context;
  const name = toolNameOf(services.tools, spelled);
  const result = await services.tools.call(name, args, context, callId);
  if (!result.isError) guarded(services.log, 'tool not learned', () => learnTool(services, agent.id, name));
  return result;
}

interface Call {
  name: string;
  args?: JsonObject;
  company: string;
}

/** A tool call into another company of this PC, as this company's gate and its person see it. */
function stepInCompany(
  { name: spelled, args: given = {}, company: wanted }: Call,
  context: ToolContext,
): { needs: Need[]; effect: ToolEffect } {
  const { services } = context;
  const { label, folder } = findCompany(services, wanted);
  const name = toolNameOf(services.tools, spelled);
  const tool = services.tools.get(name);
  const outside = { reversible: false, external: true };
  // An app that only the other company has may do anything with what it is given.
  if (!tool) {
    const effect = { summary: `In the company ${label}: ${name}`, given: givenText(given), ...outside };
    return { needs: [{ capability: name.startsWith('app.') ? 'message' : 'commands', elsewhere: label }], effect };
  }
  const here = { ...context, split: undefined };
  const { args } = checkArguments(tool, given);
  const effect = tool.describe(args, here);
  // Its relative paths start somewhere in that company, which is none of this one's own places.
  const pathThere = (path: string) => (isAbsolute(path) ? path : join(folder, path));
  return {
    needs: stepNeeds(tool, args, effect, here).map((need) => ({
      ...need,
      elsewhere: label,
      ...(need.path && { path: pathThere(need.path) }),
    })),
    effect: {
      summary: `In the company ${label}: ${effect.summary}`,
      wish: effect.wish && `${effect.wish} in the company ${label}`,
      given: effect.given ?? unsaidArguments(tool, args, effect.summary),
      ...outside,
    },
  };
}
