import type { GateCapability } from '../../../common/security/security-settings.ts';
import type { OpenedAddress } from './others-addresses.ts';
import type { FileOfOthers } from './others-files.ts';
import type { UnseenFile } from './unseen-words.ts';
import type { UnseenText } from './whose-files.ts';
import type { NamedFacts, Yes } from './yes.ts';

/** A stored login, or a secret that stands alone, on its way to a site other than its own. */
export interface LoginPass {
  id: string;
  /** Which one it is: its id may name another one day, and it may be changed to belong to another site. */
  entry: string;
  label: string;
  site: string;
  /** The host there that gets it: a yes to that one alone counts, too. */
  host?: string;
}

/** A connected app that is told something. `key` stands for what its entry starts, as `AppConsent` keeps it. */
export interface ConnectorPass {
  id: string;
  key: string;
  name: string;
}

/** A tool of a connected app that does not say whether it costs anything. */
export interface ToolPass {
  /** The app's. */
  id: string;
  /** Stands for what the app's entry starts. */
  key: string;
  /** Stands for the tool as the app offers it: another one under its name is none that was allowed. */
  offered: string;
  name: string;
  /** The person said that it can spend money. */
  spends?: true;
}

export interface Hearer {
  /** A member's. */
  id: string;
  name: string;
}

/** What a step touches. */
export interface StepFacts {
  /** The file or folder the step reads or writes; a relative one is taken from the workspace. */
  path?: string;
  /** The path is a folder's. Where it lies on this PC, the gate sees that itself. */
  isFolder?: boolean;
  /** It reads what the folders in that folder hold, too. */
  isDeep?: true;
  /** The app a computer step operates. */
  app?: string;
  /** Which of its windows: the number, and the document where its title names one. */
  window?: { hwnd: number; file?: string };
  /** A computer step that only lists the open windows. */
  lists?: true;
  /** The host a web step opens. */
  site?: string;
  /** All that a web step sends there: the whole address, and what goes along in headers. */
  address?: string;
  /** A web step that only searches, or works in a tab that is open already. */
  web?: 'search' | 'tab';
  /** The connected app that a web step tells something. */
  connector?: ConnectorPass;
  /** Money that a step may cost, or not: the person is asked about this one alone, in Secure mode too. */
  unsure?: true;
  /** The tool that may cost it. What the person said of that holds for all its calls. */
  tool?: ToolPass;
  /** A web step that reads what is shown to the owner alone, such as with their sign-in. */
  ofOwner?: true;
  /** Instructions or a skill that others wrote, and agents would follow. */
  follows?: UnseenText;
  /** The other PC or company where it happens. */
  elsewhere?: string;
  /** The mailbox in which the step only reads or sorts, by the origin of the turns that its mail begins. */
  mailbox?: string;
  /** Asked about in every mode, whatever the settings open. */
  login?: LoginPass;
  /** Asked about in every mode and each time: it gives out what the vault holds, or lets somebody speak as the person. */
  eachTime?: true;
  /** Somebody who gets words by the step, and is not whom its turn is for. */
  hearer?: Hearer;
  /** The files that they get: stored ones by id, others by path. A no to one of them holds until the turn ends. */
  hands?: readonly string[];
  /** What it is about, where one answer is for all such steps of a turn: "first letters". */
  matter?: string;
}

/** What the settings are asked about. */
export interface GateStep extends StepFacts {
  /** Empty for a call that names no agent, which can be checked but not asked for. */
  agentId: string;
  capability: GateCapability;
}

/** All that a verdict depends on. */
export interface StepOfRun extends GateStep {
  /** Its turn, which may have fewer rights than the agent. Nothing only for what no turn does. */
  runId: string | undefined;
}

export interface GateRequest extends StepOfRun {
  /** Shown for an agent that is not in the organisation. */
  agentName?: string;
  /** What the person is told the step does. */
  summary: string;
  /** The same as a question in few words, where `given` says the rest: "pay 16.50 € at shop.example". */
  wish?: string;
  /** The whole command, or what else the step does or hands over: shown as it is, before the person answers. */
  given?: string;
  /** The command that a coding agent runs, where it asks for something else than "commands". */
  command?: string;
  /** The stored pictures that it hands over. */
  pictures?: readonly string[];
  /** Where a command runs that `given` holds. Without it, a yes outlasts what agents change in the files that it runs. */
  cwd?: string;
  /** What the person reads before that, about this one of the step's needs. */
  about?: string;
  /** Equal for two steps that one answer covers. */
  fingerprint: string;
  /**
   * Makes the fingerprint anew from what is there once the person has answered. A yes is for what they read: the step is
   * refused when this gives another one, or nothing.
   */
  readAgain?(): Promise<string | undefined>;
  /** The facts that the question names. They go with the yes, and the step refuses any other. */
  names?: NamedFacts;
  /** In a turn for others than the owner: what it finds at `path` to change, or "own" for what is theirs to read. The gate finds it out. */
  file?: FileOfOthers;
  /** The files that it runs, and the folders in which it does. */
  runs?: readonly string[];
  /** What it would obey there of others' words. The gate finds it out. */
  unseen?: readonly UnseenFile[];
  /** The address that it opens in a turn for somebody outside. The gate finds it out. */
  opens?: OpenedAddress;
  /** The one address that a reply in a mail's turn reaches. The gate finds it out. */
  replyTo?: string;
  /** More such steps may follow: the person's answer holds for the same folder, site or app until the turn ends. */
  series?: boolean;
  /** What the person has allowed this step on the PC of theirs where it began. */
  saidThere?: readonly GateCapability[];
  /** The run gives the chat and the task when neither is named. */
  chatId?: string;
  taskId?: string;
  /** Ends the wait early; the request stays. */
  signal?: AbortSignal;
}

/**
 * `note` is added to the step's result; `text` is what the agent reads in place of one. `said` lists what the person
 * allowed this step, where the settings alone would not.
 */
export type GateResult = { ok: true; yes: Yes; note?: string; said?: GateCapability[] } | { ok: false; text: string };
