import type { JsonSchema } from '../../common/fields/json-schema.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Method } from '../../common/methods/methods.ts';
import type { ModeWorkspace } from '../../common/records/mode.ts';
import type { GateCapability } from '../../common/security/security-settings.ts';
import { rulesByWord } from '../../common/word-rules.ts';
import type { GateStep } from '../security/gate/gate-request.ts';
import type { Services } from '../services.ts';
import type { Reach } from '../visibility/whom-it-reaches.ts';
import type { ToolContext, ToolRun } from './tool-context.ts';
import type { Addressee, ToolEffect } from './tool-effect.ts';
import type { ToolCallResult } from './tool-result.ts';
import type { WaitCondition } from './waits/wait-condition.ts';

export type ToolCategory =
  | 'read'
  | 'think'
  | 'write_local'
  | 'write_system'
  | 'delete'
  | 'device'
  | 'agents'
  | 'account'
  | 'secret'
  | 'publish'
  | 'communicate';

/**
 * What a call does beyond its turn. In a turn that others' words woke, reading what they may see and adding are free, while
 * changing and sending ask. "reads": nothing stays of it. "adds": something new, or something that is those people's own,
 * to which the tool itself holds the call. "changes": what was there before; of files, the gate sees itself which are new.
 * "sends": something leaves this PC, or nobody can tell what happens.
 */
export type Does = 'reads' | 'adds' | 'changes' | 'sends';

interface ShownRules {
  /** Open to a turn for others. Anything else is closed there unless the gate is asked about the step. */
  open: boolean;
  /** It is the owner's to tell, so an address that is opened after it may give it away. */
  owners: boolean;
  /** What it names may be what somebody outside wants the agent to open. */
  byOutsiders: boolean;
  /** Others' words may stand in it. */
  othersWords: boolean;
  /** Links in it may have come by mail. */
  letters: boolean;
}

/** What a result may hold. */
const shown = {
  /** What those may read for whom the turn works, or what is nobody's secret. */
  theirs: { open: true, owners: false, byOutsiders: false, othersWords: false, letters: false },
  /** What the tool itself has chosen for such a turn to work with. Somebody outside is not to hear of it. */
  company: { open: true, owners: true, byOutsiders: false, othersWords: true, letters: false },
  /** What others wrote for everybody, such as a page. */
  outside: { open: true, owners: false, byOutsiders: true, othersWords: true, letters: false },
  /** What others wrote for the owner, such as a page behind their sign-in. */
  private: { open: false, owners: true, byOutsiders: true, othersWords: true, letters: false },
  /** What anybody may have sent to the owner. */
  letters: { open: false, owners: true, byOutsiders: true, othersWords: true, letters: true },
  /** The owner's own. */
  inside: { open: false, owners: true, byOutsiders: false, othersWords: false, letters: false },
  /** Nobody can tell. */
  anything: { open: false, owners: true, byOutsiders: false, othersWords: true, letters: true },
} satisfies Record<string, ShownRules>;

export type Shows = keyof typeof shown;

export const rulesOfShown = rulesByWord<Shows, ShownRules>(shown, {
  open: false,
  owners: true,
  byOutsiders: false,
  othersWords: true,
  letters: false,
});

/** One question to the security gate. */
export interface Need extends Omit<GateStep, 'agentId'> {
  /** What the person reads about this need, besides what the step does. */
  about?: string;
  /** What the agent wants, where this need says it better than the step. */
  wish?: string;
}

export type AppWindow = Pick<GateStep, 'window'> & { app: string };

/** What the security gate is asked before a tool runs. `{}` asks nothing. */
export interface ToolNeeds<Args = JsonObject> {
  gate?: GateCapability;
  /** The arguments that name files or folders. */
  files?: readonly (keyof Args & string)[];
  /** `files` are folders; "deep": the tool enters the folders in them, too. */
  folders?: true | 'deep';
  /** How `files` are used; by default "write" under the gate "write", else "read". */
  access?: 'read' | 'write';
  /** An app reads `files`, which knows nothing of the worktree that a part of an agent works in. */
  ofApp?: true;
  /**
   * Under the gate "web". "open" and "show" ask for the site of the argument `url`. A site that no argument names
   * stands in `more`, as in `install-skill-tool.ts`: of one that isn't said, nobody is asked.
   */
  web?: 'open' | 'show' | 'tab' | 'search';
  /** Under the gate "computer": the programs that it operates, and their windows, are part of the question. */
  apps?(args: Args, context: ToolContext): AppWindow[];
  /** Under the gate "computer": it only lists the open windows. */
  lists?: true;
  /** It acts as the person, so it runs in Trust AI mode only; the text is the refusal elsewhere. */
  personal?(person: string): string;
  /** It turns `secret://` handles into their values. A tool that only passes handles on asks nothing for them. */
  secrets?: boolean;
  /** It reads, writes or opens one of many: the person's answer may hold for the others too. Never for what sends, deletes or runs. */
  series?: true | ((args: Args, context: ToolContext) => boolean);
  more?(args: Args, context: ToolContext): Need[];
  /**
   * The methods by which an agent's `ot` does the same: they ask at least as much, or `same-deed.test.ts` says by what rule
   * of their own they don't.
   */
  byOt?: readonly Method[];
  /**
   * What it does to files, where it does nothing else: in a turn of the owner's own it needs no more than that, as long as
   * all of it is open.
   */
  asFiles?(args: Args, context: ToolContext): Need[] | undefined;
  /** The paths of files that it runs, and of the folders in which: what they hold is part of what the person allows. */
  runs?(args: Args, context: ToolContext): string[];
}

/** An engine without tools of its own, or without a shell; a mode with that workspace, or of that category. */
export type DirectIn = 'always' | 'without-own-tools' | 'without-shell' | ModeWorkspace | 'personal-assistant';

export type Surface = 'screen' | 'page' | 'phone';

/** Answers the `waitFor` conditions of every tool that acts on the surface. */
export interface SurfaceWatch {
  surface: Surface;
  probe(
    condition: { kind: 'text' | 'gone' | 'window' | 'url'; value: string },
    step: { args: JsonObject; output: ToolCallResult },
    context: ToolContext,
  ): WaitCondition;
}

interface WorksWhen {
  here(services: Services): boolean;
  /** Whether a call may go to another PC that has what this one lacks. What is not allowed here says nothing of it. */
  elsewhere?(services: Services): boolean;
  why?(toolName: string, services: Services): string;
  /** A mode that names the tool is offered it all the same. */
  named?: boolean;
}

/** `why` ends the refusal's sentence. */
type Heeded<Name> = ({ only: readonly Name[] } | { not: readonly Name[] }) & { why: string };

/** A tool for agents. Its arguments have passed `inputSchema` before any of its functions sees them. */
export interface ToolDefinition<Args = JsonObject> {
  /** The page's words for its calls go by it, old ones too: `app/ui/runs/tool-step-phrase.ts`. */
  name: string;
  description: string;
  /** Where a model is shown it whole with every call. Elsewhere it finds it through `tools.find`. */
  direct?: readonly DirectIn[];
  /** It reads or writes the file that `describe` names as its resource: other agents who work on that file hear of it. */
  touches?: 'read' | 'write';
  /** A sentence more for the description, on a PC where it holds. */
  onlyHere?(services: Services): string | undefined;
  inputSchema: JsonSchema;
  /**
   * What a call can't leave unheeded beside an argument without harm: all but some others, or some of them. One that says both
   * is refused before anything else is asked of the tool. What merely has no effect is let through.
   */
  beside?: Readonly<Partial<Record<keyof Args & string, Heeded<keyof Args & string>>>>;
  /** Arguments that are an agent's id. An agent may give its name: the tool gets the id. */
  agentArgs?: readonly (keyof Args & string)[];
  /** Arguments about the websites in the app's window, which not every PC has. */
  windowArgs?: readonly string[];
  category: ToolCategory;
  does: Does | ((args: Args, context: ToolContext) => Does);
  /**
   * Once a turn for somebody outside was shown what is inside, no site is opened without a question, which could learn of it.
   * A link in letters asks in the owner's own turn. `people`: those for whom the turn works.
   */
  shows: Shows | ((args: Args, people: readonly string[]) => Shows);
  /** It orders how agents work from then on, or takes secrets out: no turn of an outsider may call it. */
  ownersAlone?: true;
  /** Who wrote letters and who got some, where it keeps them all: those whose name or address has this in it. */
  lettersWith?(who: string, context: ToolContext): Promise<{ from: Addressee[]; to: Addressee[] }>;
  needs: ToolNeeds<Args>;
  /** It can run on another PC, and gets the argument `device`. */
  remote?: boolean;
  requires?: 'device';
  worksWhen?: WorksWhen;
  /**
   * It gets the argument `waitFor`, by which the same call waits for what follows: on the surface that it acts on, or with
   * "no surface" for a reply, a file or a process. One that writes into chats gives their lines as `sent`, and `reply` is then
   * an answer to these.
   */
  waitFor?: Surface | 'no surface' | 'chats';
  watches?: SurfaceWatch;
  /**
   * It mostly waits, and is cut short when a live call has something new. What somebody writes meanwhile may be read only
   * after it: a tool that can wait for minutes listens to `turns.nextWords`, as `shell.exec` does, and answers within `msToAnswer`.
   */
  waits?: boolean;
  /** Arguments that keep stored values as they are, and that the journal hides. */
  vaultArgs?: readonly (keyof Args & string)[];
  /** In which the agent tells the person what the step is for. Other words make it no other step. */
  reasonArg?: keyof Args & string;
  /** Arguments that the journal hides. */
  hideArgs?: readonly (keyof Args & string)[];
  /**
   * A text, or what it throws, refuses the call before the gate is asked. Whatever can be known by then belongs here and not
   * into `run`: nobody is asked to allow what can't be done.
   */
  refusedNow?(context: ToolContext, args: Args): string | undefined;
  /**
   * An agent of another company or PC is a guest here: it holds no work, is in no chat, and nothing can wake it. Where a call
   * would begin what comes back to it later, this text refuses it and says what it can do instead.
   */
  refusedToGuests?: string | ((args: Args) => string | undefined);
  /** True withholds the earlier result from a repeated call. */
  suppressResultReplay?(): boolean;
  /**
   * To whom a call that adds something hands words or files, beside the owner and agents. Whoever says nothing may reach
   * everybody. What changes or sends asks anyway.
   */
  reaches?: 'nobody' | ((args: Args, context: ToolContext) => Reach);
  describe(args: Args, context: ToolContext): ToolEffect;
  /**
   * What the person who is asked first must read too, and only a look outside can tell. What it throws ends the call.
   * It runs before every call, also one that asks nobody. With `context.deviceId`, files and apps are on another PC.
   */
  lookUp?(
    args: Args,
    context: ToolContext,
  ): Promise<Pick<ToolEffect, 'given' | 'pictures' | 'names' | 'phoneApp' | 'wish' | 'writesTo' | 'asks'>>;
  /** Gives a `ToolCallResult`, a text, or any other value as JSON. What it throws is the call's error result. */
  run(args: Args, context: ToolRun): unknown;
}
