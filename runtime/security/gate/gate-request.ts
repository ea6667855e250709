import type { GateCapability } from '../../../common/security/security-settings.ts';

/** A stored login, or a secret that stands alone, on its way to a site other than its own. */
export interface LoginPass {
  id: string;
  label: string;
  site: string;
}

/** What a step touches. */
export interface StepFacts {
  /** The file or folder the step reads or writes; a relative one is taken from the workspace. */
  path?: string;
  /** The app a computer step operates. */
  app?: string;
  /** The host a web step opens. */
  site?: string;
  /** A web step that only searches, or works in a tab that is open already. */
  web?: 'search' | 'tab';
  /** The mailbox in which the step only reads or sorts, by the origin of the turns that its mail begins. */
  mailbox?: string;
  /** Asked about in every mode, whatever the settings open. */
  login?: LoginPass;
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
  /** The whole command, or what else the step does or hands over: shown as it is, before the person answers. */
  given?: string;
  /** Equal for two steps that one answer covers. */
  fingerprint: string;
  /**
   * Makes the fingerprint anew from what is there once the person has answered. A yes is for what they read: the step is
   * refused when this gives another one, or nothing.
   */
  readAgain?(): Promise<string | undefined>;
  /** The run gives the chat and the task when neither is named. */
  chatId?: string;
  taskId?: string;
  /** Ends the wait early; the request stays. */
  signal?: AbortSignal;
}

/** `note` is added to the step's result; `text` is what the agent reads in place of one. */
export type GateResult = { ok: true; note?: string } | { ok: false; text: string };
