import type { NamedFacts } from '../security/gate/yes.ts';

/** Somebody outside the company, as the mail that is answered calls them. */
export interface Addressee {
  address: string;
  name?: string;
}

/** What a tool call will do, for the security gate and the run's journal. */
export interface ToolEffect {
  summary: string;
  /** The whole of what it does or hands over, for a person who is asked first. The summary of most steps says it. */
  given?: string;
  /** The stored pictures that it hands over, which the person sees before they answer. No other file is shown there. */
  pictures?: readonly string[];
  /** What the agent wants, in few words, where `given` tells the rest: "run a command". */
  wish?: string;
  /** What a question about it names, and the step must find again. */
  names?: NamedFacts;
  /** The app on a phone in which it works, as on a site or in a window: one answer is for all such steps of the turn. */
  phoneApp?: string;
  /** All whom it writes to. */
  writesTo?: readonly Addressee[];
  /** Why the person is asked about a message in every mode, whatever they allowed for good. */
  asks?: string;
  resource?: string;
  reversible: boolean;
  /** It reaches beyond the company. */
  external: boolean;
  /** An account is billed for it. */
  paid?: true;
}

export function reversibleEffect(summary: string, resource?: string): ToolEffect {
  return { summary, resource, reversible: true, external: false };
}
