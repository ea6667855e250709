import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { timeOfDay } from '../../controls/time-texts.ts';
import { lostText } from '../../foundation/link/rpc-error.ts';

export interface ConnectionFacts {
  open: boolean;
  /** Set once the link has been away long enough to tell. */
  downSince: number | null;
  loaded: boolean;
  loadError: string | null;
  pc?: string;
  outdated: string | null;
  chatOpen: boolean;
}

export function connectionText({ open, downSince, loaded, pc, outdated }: ConnectionFacts): string | undefined {
  if (open) return undefined;
  if (outdated) return `Update Tamsel on ${outdated}`;
  if (downSince === null) return undefined;
  return `${pc || 'Your PC'} not reachable · reconnecting by itself${loaded ? ` · as of ${timeOfDay(downSince)}` : ''}`;
}

/** While a chat is open, its header tells of a lost link instead. */
export function connectionNotice(facts: ConnectionFacts): StatusNotice | undefined {
  const { open, loadError, chatOpen } = facts;
  const notice = { id: 'connection', priority: noticePriority.connection };
  if (open) return loadError && loadError !== lostText ? { ...notice, tone: 'error', text: loadError } : undefined;
  const text = connectionText(facts);
  return text && !chatOpen ? { ...notice, tone: 'info', text } : undefined;
}
