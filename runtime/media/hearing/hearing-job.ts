import type { OstrelError } from '../../../common/errors.ts';
import { paidUseCause } from '../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Hearing } from '../../../common/records/hearing.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { Way } from '../../../common/try-ways.ts';
import type { WordsBound } from '../../models/helper-calls/bound-words.ts';
import type { Services } from '../../services.ts';
import { errorPhase } from '../making/http/error-marks.ts';
import { noUsableText, withDetails, worded } from './hearing-errors.ts';
import { setPaidMark } from './paid-marks.ts';

export interface HearingOptions {
  purpose: 'dictation' | 'file';
  /** Such as "de" or "en-US". */
  language?: string;
  /** The chat that a dictation is for. */
  chatId?: string;
  /** What was heard just before, in the same recording. */
  before?: string;
  /** The person is still talking: no unsure places are marked. */
  live?: boolean;
  /** The system asks by itself: a recording that may have been billed before goes only to this PC's own model. */
  unasked?: boolean;
  /** The agent that wants to know what it says. */
  agentId?: string;
  /** The person lets it be heard elsewhere, though whoever it is for works at home. */
  elsewhere?: boolean;
}

/** What every way is given. */
export interface HearingJob extends HearingOptions {
  services: Services;
  file: StoredFile;
  dictation: boolean;
  /** Where what is said may go. */
  bound: WordsBound;
  /** The language as providers are told it. */
  hint?: string;
}

export type SttWay = Omit<Way<Hearing>, 'name'>;

/** Silence is an answer for a dictation, and a failure for a file. */
export function requireWords({ dictation }: HearingJob, hearing: Hearing): Hearing {
  if (!dictation && !hearing.text.trim()) throw noUsableText();
  return hearing;
}

/** Runs right before a request leaves. */
export function markIfPaid({ services, file }: HearingJob, account: Account, model?: string): void {
  if (paidUseCause(account, services.clock.now(), model)) setPaidMark(services, file.id);
}

/** Marks a failure after a request that the account's provider may charge for. */
export function notingCost({ services }: HearingJob, error: unknown, account: Account, model?: string): OstrelError {
  const costs = errorPhase(error) && paidUseCause(account, services.clock.now(), model);
  return costs ? withDetails(error, { mayBeBilled: true }) : worded(error);
}

export function skipped(reason: string): SttWay {
  return { skip: () => reason, run: () => Promise.reject(new Error(reason)) };
}
