import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import { isBillingText } from '../../shared/billing-error.ts';

/** All that Claude Code's output has said of one turn. */
export interface ClaudeTurnState {
  sessionId?: string;
  version?: string;
  compacted: boolean;
  /** The commands that run in the background, by their ids: what each is for. */
  background: Map<string, string>;
  /** All visible text. */
  text: string;
  /** The texts since the last tool use. */
  answer: string[];
  modelCalls: number;
  requestModel?: string;
  contextTokens?: number;
  assistantError?: string;
  /** A result line has come. */
  done: boolean;
  subtype?: string;
  isError: boolean;
  finalText?: string;
  errorText?: string;
  structured?: unknown;
  contextWindows: Map<string, number>;
  /** What the model calls so far have reported, before any result line. */
  spent: TokenUsage;
  /** The tokens are this turn's; the cost is that of the whole session. */
  usage?: TokenUsage;
  rejected: boolean;
  resetsAt?: number;
  limits?: UsageLimits;
}

export function emptyTurnState(): ClaudeTurnState {
  return {
    compacted: false,
    background: new Map(),
    text: '',
    answer: [],
    modelCalls: 0,
    spent: { inputTokens: 0, outputTokens: 0 },
    done: false,
    isError: false,
    contextWindows: new Map(),
    rejected: false,
  };
}

export function limited({ rejected, assistantError, errorText = '' }: ClaudeTurnState): boolean {
  const wording = /usage limit|rate limit|limit reached|out of extra usage/i;
  return rejected || assistantError === 'rate_limit' || wording.test(errorText);
}

export function declined({ isError, errorText = '', text }: ClaudeTurnState): boolean {
  const wording = /safeguards flagged|can['’]t respond to this message with/i;
  return isError && (wording.test(`${errorText}\n${text}`) || /can['’]t help with this/i.test(errorText));
}

export function billing({ assistantError, errorText = '' }: ClaudeTurnState): boolean {
  return assistantError === 'billing_error' || isBillingText(errorText);
}

export function signedOut({ assistantError, errorText = '' }: ClaudeTurnState): boolean {
  return assistantError === 'authentication_failed' || /not logged in|\/login|authenticat/i.test(errorText);
}
