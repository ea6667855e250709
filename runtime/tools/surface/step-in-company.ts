import { isAbsolute, join } from 'node:path';
import type { JsonObject } from '../../../common/json.ts';
import { givenText } from '../given-text.ts';
import { checkArguments } from '../pipeline/check-arguments.ts';
import { stepNeeds } from '../pipeline/step-needs.ts';
import { unsaidArguments } from '../pipeline/unsaid-arguments.ts';
import { findCompany } from '../remote/call-in-company.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';
import { toolNameOf } from '../wire-names.ts';

interface Call {
  name: string;
  args?: JsonObject;
  company: string;
}

/** A tool call into another company of this PC, as this company's gate and its person see it. */
export function stepInCompany(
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
  const args = checkArguments(tool, given);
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
