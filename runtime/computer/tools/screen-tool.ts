import { isDeepStrictEqual } from 'node:util';
import { attempt } from '../../../common/attempt.ts';
import { anyProgram } from '../../../common/desktop/closed-places.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { Fields, ReadOf } from '../../../common/fields/fields.ts';
import type { JsonObject } from '../../../common/json.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { isAskedEachTime } from '../../security/gate/colleague-rights.ts';
import { startsPrograms } from '../../security/programs.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { allowsElsewhere } from '../../tools/offer/availability.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { toToolResult, withLine } from '../../tools/tool-result.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { computerActor } from '../computer-actor.ts';
import { askedOf, noteAsked } from './asked-windows.ts';
import { backToWork } from './back-to-work.ts';
import { appWindow, knownWindow, namesOf, programsOnScreen, throwNoWindow, windowName } from './known-windows.ts';
import { lookThere, programsOf, touchedWindowsText } from './touched-programs.ts';

interface ScreenToolParts<Args> extends Omit<ToolDefinition<Args>, 'inputSchema' | 'category' | 'needs' | 'describe'> {
  /** The windows it works in; by default the one in front, which an absent number means, too. */
  windows?(args: Args, context: ToolContext): (number | undefined)[];
  /** It shows all that is on the screen. */
  showsAll?(args: Args): boolean;
  /** What it will do, in words for people. */
  summary(args: Args, context: ToolContext): string;
  /** All else that a person has to read before they say yes; by default every argument that the summary leaves out. */
  given?(args: Args, context: ToolContext): string;
  /** Whether a yes for the program is one for this step, too; by default it is. */
  isSeries?(args: Args): boolean;
  /** Its keys or its press go to whatever is there, so the agent has to know what that is. */
  isBlind?(args: Args): boolean;
  /** After it, the agent knows where keys and presses go. */
  findsPlace?(args: Args): boolean;
  reversible?: boolean | ((args: Args) => boolean);
  lists?: true;
}

/** One that can be a step of a batch. */
export interface ScreenTool extends ToolDefinition {
  windows(args: JsonObject, context: ToolContext): (number | undefined)[];
  isSeries(args: JsonObject): boolean;
  isBlind(args: JsonObject): boolean;
  findsPlace(args: JsonObject): boolean;
  showsAll(args: JsonObject): boolean;
}

/** A tool that looks at or operates the screen: on the PC where that is, and asked for by the programs it touches. */
export function screenTool<F extends Fields>({
  windows = () => [undefined],
  summary,
  given,
  isSeries = () => true,
  isBlind = () => false,
  findsPlace = isBlind,
  showsAll = () => false,
  reversible = false,
  lists,
  ...tool
}: ScreenToolParts<NoInfer<ReadOf<F>>> & { fields: F }): ScreenTool {
  const appsOf = (args: NoInfer<ReadOf<F>>, context: ToolContext) => {
    // That PC has told them.
    if (context.deviceId) return (askedOf(context)?.apps ?? []).map((app) => ({ app }));
    const touched = windows(args, context);
    return touched.flatMap((hwnd) => {
      const window = knownWindow(context.services, hwnd);
      return window?.process ? appWindow(window) : [];
    });
  };
  const opensProgram = (args: NoInfer<ReadOf<F>>, context: ToolContext) =>
    isSeries(args) && !isAskedForEach(context) && !appsOf(args, context).some(({ app }) => startsPrograms(app));
  const defined = defineTool<F>({
    ...tool,
    category: 'device',
    remote: true,
    requires: 'device',
    needs: { gate: 'computer', apps: appsOf, lists, series: isSeries, byOt: ['computer.preview'] },
    describe(args, context) {
      refuseFarSecrets(args as JsonObject, context);
      const [app] = appsOf(args, context);
      return {
        summary: summary(args, context),
        given: given?.(args, context),
        wish: opensProgram(args, context) ? wishOf(windows(args, context), args as JsonObject, context) : undefined,
        resource: app?.app ?? context.deviceId ?? 'this PC',
        reversible: typeof reversible === 'function' ? reversible(args) : reversible,
        external: false,
      };
    },
  });
  return {
    ...defined,
    windows: windows as ScreenTool['windows'],
    isSeries: isSeries as ScreenTool['isSeries'],
    isBlind: isBlind as ScreenTool['isBlind'],
    findsPlace: findsPlace as ScreenTool['findsPlace'],
    showsAll: showsAll as ScreenTool['showsAll'],
  };
}

/** Somebody outside has no program opened: each step is a question of its own. */
function isAskedForEach({ services, runId }: ToolContext): boolean {
  return isAskedEachTime('computer', colleagueView(services, runId)?.standing ?? []);
}

/** One yes opens a program until the turn ends, so the question names its window and not the first look at it. */
function wishOf(windows: readonly (number | undefined)[], args: JsonObject, context: ToolContext): string | undefined {
  if (context.deviceId || secretHandleIds(JSON.stringify(args)).length > 0) return undefined;
  const [window, another] = new Set(windows.map((hwnd) => knownWindow(context.services, hwnd)));
  return window && !another ? `see and use the ${windowName(window).replace(/^W/, 'w')}` : undefined;
}

/** As agents get it: the person sees what it does and can stop it, and the agent hears who else is at the screen. */
export function atScreen(tool: ScreenTool): ToolDefinition {
  const appsNow = (args: JsonObject, context: ToolContext) => programsOf(tool, args, context);
  const windowsNow = (args: JsonObject, context: ToolContext) =>
    tool.windows(args, context).map((hwnd) => knownWindow(context.services, hwnd)?.hwnd);
  return {
    ...tool,
    direct: ['computer'],
    worksWhen: {
      here: (services) => services.computer.canControl() && tool.worksWhen?.here(services) !== false,
      elsewhere: (services) => allowsElsewhere(services, tool),
      why: (name, services) => tool.worksWhen?.why?.(name, services) ?? 'This PC has no screen that I can use.',
    },
    async lookUp(args, context) {
      const isOpen = verdictFor(context, { capability: 'computer', app: anyProgram }) === 'open';
      if (context.deviceId) return isOpen ? {} : lookThere(tool.name, args, context);
      const { apps: named } = context;
      if (isOpen && !named) return {};
      const apps = await appsNow(args, context).catch(() => []);
      if (named && !isDeepStrictEqual(apps, [...named])) throw otherWindowError();
      // By another number, such as that of its frame, a window would belong to no program.
      const lost = tool.windows(args, context).find((hwnd) => hwnd && !knownWindow(context.services, hwnd));
      if (lost) throwNoWindow(lost);
      const isAsked = verdictFor(context, { capability: 'computer' }) === 'ask';
      const shows = isAsked && tool.showsAll(args) ? programsOnScreen(context.services) : undefined;
      const front = knownWindow(context.services)?.hwnd;
      noteAsked(context, { apps, windows: windowsNow(args, context), onScreen: shows, front });
      const { wish, summary } = tool.describe(args, context);
      const given = [wish && `First step: ${summary}`, touchedWindowsText(tool, args, context)]
        .filter(Boolean)
        .join('\n');
      if (secretHandleIds(JSON.stringify(args)).length === 0) return { given, names: { shows } };
      const { names, into } = placeOfSecret(tool.windows(args, context), context);
      return { given: [given, into].filter(Boolean).join('\n'), names };
    },
    async run(args, context) {
      const { services, agent, fromPc, signal } = context;
      const { computer, secrets } = services;
      const summary = attempt(() => secrets.redact(tool.describe(args, context).summary)) ?? tool.name;
      const shown = { agent: agent.name, agentId: agent.id, fromDevice: fromPc, summary, signal };
      const before = askedOf(context);
      const wasAnswered = context.yes.isFresh;
      // Whoever has just answered said yes to this window.
      if (tool.isBlind(args) && !wasAnswered && !computer.activity.stopped) await checkSeen(context);
      const work = async (both: AbortSignal) => {
        const working = { ...context, signal: both };
        if (before) {
          if (wasAnswered && tool.waitFor === 'screen') await backToWork(working, before.front);
          // What waits judges each window as it looks.
          const isSame =
            tool.waits ||
            (isDeepStrictEqual(before.apps, await appsNow(args, working)) &&
              isDeepStrictEqual(before.windows, windowsNow(args, working)));
          if (!isSame) throw otherWindowError();
        }
        const done = toToolResult(await tool.run(args, working));
        if (!done.isError && tool.findsPlace(args)) computer.looks.note(computerActor(context));
        return done;
      };
      const result = await computer.activity.run(shown, work).catch((error) => {
        if (computer.activity.stopped) computer.halted.add(context);
        throw error;
      });
      return withLine(
        result,
        attempt(() => computer.othersLine(computerActor(context))),
      );
    },
  };
}

/** Fails when the person has been at this PC since the agent last looked. */
export function checkSeen(context: ToolContext): Promise<void> {
  return context.services.computer.input.checkSeen({ caller: computerActor(context), signal: context.signal });
}

/** A question about a stored value names the window that gets it, and the value goes into no other. */
function placeOfSecret(windows: readonly (number | undefined)[], { services }: ToolContext) {
  const [window, another] = new Set(windows.map((hwnd) => knownWindow(services, hwnd)));
  if (another) throwBadRequest('I enter a stored value by a step of its own, so that the question names its window.');
  return { names: namesOf(window), into: `The stored value goes into: ${windowName(window)}` };
}

export function otherWindowError(): OstrelError {
  return new OstrelError(
    'conflict',
    'Another window came to the front since this step was asked for, so nothing was done. I look at computer.windows and take the step again.',
  );
}

function refuseFarSecrets(args: JsonObject, { deviceId, fromPc }: ToolContext): void {
  if ((deviceId || fromPc) && secretHandleIds(JSON.stringify(args)).length > 0) {
    throwBadRequest('A stored secret is typed only on this PC (a linked PC has no vault).');
  }
}
