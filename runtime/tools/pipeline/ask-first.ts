import { isAbsolute, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import { realPathReadings } from '../../../machine/files/real-path.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { hearersOf } from '../../security/gate/hearers.ts';
import { refuseWhatIsOwners } from '../../security/gate/others-steps.ts';
import { stateOfPath } from '../../security/requests/run-places.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { missingFileText, runCwd, workspacePath } from '../files/workspace-paths.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need, ToolDefinition } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';
import { type WaitFor, waitForNeeds } from '../waits/wait-for.ts';
import { type Passed, passGate, verdictFor } from './pass-gate.ts';
import { stepNeeds } from './step-needs.ts';

interface Step {
  tool: ToolDefinition;
  args: JsonObject;
  effect: ToolEffect;
  wait?: WaitFor;
  /** The other PC where it will run. */
  at?: string;
  /** What only a look outside could tell. */
  found?: readonly Need[];
}

interface Allowed extends Passed {
  /** Right before the step: throws when what it names is not what was allowed any more. */
  requireSame?(): void;
}

/** This PC's gate decides about every step that begins here, wherever it runs. Throws the refusal. */
export async function askFirst(
  { tool, args, effect, wait, at, found = [] }: Step,
  context: ToolContext,
): Promise<Allowed> {
  const { name, needs, reasonArg = '' } = tool;
  const { [reasonArg]: _, ...asked } = args;
  const series = typeof needs?.series === 'function' ? needs.series(args, context) : needs?.series;
  // A part's worktree is on this PC alone.
  const ofStep = stepNeeds(tool, args, effect, at ? { ...context, split: undefined } : context);
  refuseWhatIsOwners(tool, args, ofStep, context);
  if (!at) {
    if (!needs?.ofApp) requireFiles(ofStep, context);
    const needsHere = [...(context.alsoNeeds ?? []), ...ofStep, ...waitForNeeds(wait, tool), ...found];
    const files = namedFiles(tool, args, needsHere, context);
    const hearers = hearersOf(tool, args, context);
    const names = { ...effect.names, ...(files.length > 0 && { files }), ...(hearers && { hearers }) };
    const runs = needs?.runs?.(args, context);
    const cwd = needs?.runs && runCwd(context, asText(args.cwd));
    const step = { name, args: asked, series, runs, cwd, effect: { ...effect, names } };
    const passed = await passGate(step, needsHere, context);
    const now = () => ({
      files: namedFiles(tool, args, needsHere, context),
      ...(hearers && { hearers: hearersOf(tool, args, context) }),
    });
    return { ...passed, requireSame: () => passed.yes.require(now()) };
  }
  const step = {
    name: `${name} on ${at}`,
    args: asked,
    series,
    effect: { ...effect, summary: `On ${at}: ${effect.summary}`, wish: effect.wish && `${effect.wish} on ${at}` },
  };
  const needsThere = [...ofStep, ...waitForNeeds(wait, tool)].map((need) => ({
    ...need,
    path: need.path && pathThere(need.path),
    elsewhere: at,
  }));
  return passGate(step, needsThere, context);
}

/** A Windows path is no relative one on a PC with another system, where it would pass for a place in the workspace. */
function pathThere(path: string): string {
  return win32.isAbsolute(path) && !isAbsolute(path) ? `/${path.replaceAll('\\', '/')}` : path;
}

/**
 * Where the files and folders really lie that a step names, and which state a file is in that it hands over or runs. The
 * person's yes is for these: until the step is taken, a link may lead elsewhere, and a file hold something else.
 */
function namedFiles(tool: ToolDefinition, args: JsonObject, needs: readonly Need[], context: ToolContext) {
  const { workspace } = context.services.paths;
  const isLook = tool.category === 'read' || tool.category === 'think';
  const placesOf = (path: string) => realPathReadings(path, workspace);
  const named = needs.flatMap(({ path, capability }) =>
    path === undefined
      ? []
      : placesOf(path).map((real) => (capability === 'read' && !isLook ? stateOfPath(real) : real)),
  );
  const run = tool.needs?.runs?.(args, context) ?? [];
  const whole = [...run, ...needs.flatMap(({ hands = [] }) => hands)];
  return [...new Set([...named, ...whole.flatMap(placesOf).map(stateOfPath)])].sort();
}

/**
 * Nobody is asked about a step that reads what is not there. Others are not told which files there are, and where an app or
 * another company looks for its files, only they know.
 */
function requireFiles(asked: readonly Need[], context: ToolContext): void {
  const { services, runId, deviceId } = context;
  const isAsked = asked.some((need) => verdictFor(context, need) !== 'open');
  if (!isAsked || deviceId || colleagueView(services, runId)) return;
  for (const { capability, path: written, elsewhere } of asked) {
    if (capability !== 'read' || !written || elsewhere) continue;
    const path = workspacePath(context, written);
    if (attempt(() => isThere(path)) === false && !blobIdOfPath(services.paths, path)) {
      throw new OstrelError('not_found', missingFileText(context, written, path));
    }
  }
}
