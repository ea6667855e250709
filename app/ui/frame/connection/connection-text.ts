import type { RuntimeStatus } from '../../../../common/desktop/desktop-api.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { timeOfDay } from '../../controls/time-texts.ts';
import { lostText } from '../../foundation/link/rpc-error.ts';

export interface ConnectionFacts {
  open: boolean;
  /** Set once the link has been away long enough to tell. */
  downSince: number | null;
  /** The PC may have another one by now, where this page cannot look for it. */
  addressIsLost?: boolean;
  loaded: boolean;
  loadError: string | null;
  desktop?: boolean;
  engine?: RuntimeStatus | null;
  /** The app around the page installs an update. */
  updating?: boolean;
  /** Until when the meeting server's daily limit is used up. */
  limit?: number;
  /** The close code with which the PC turned this device away. */
  refused?: number | null;
  /** The time of the offline snapshot on screen. */
  cachedAt?: number | null;
  pc?: string;
  /** The page is a colleague's: the PC is none of theirs. */
  isColleagues?: boolean;
  /** The phone's app and the PC do not understand each other, and which of them is to be updated. */
  tooOld?: string;
  outdated: string | null;
  chatOpen: boolean;
  now: number;
}

const refusalTexts: Record<number, string> = {
  4401: 'no longer accepts this phone',
  4404: "doesn't know this phone yet",
};

export function connectionText(facts: ConnectionFacts): string | undefined {
  const { open, downSince, loaded, desktop, engine, limit = 0, refused, cachedAt, outdated, tooOld, now } = facts;
  if (open) return undefined;
  if (outdated) return `Update Tamsel on ${outdated}`;
  if (tooOld) return tooOld;
  if (downSince === null || refusalTexts[refused ?? 0]) return undefined;
  const blocked = engine?.state === 'starting' && blockedText(engine);
  if (blocked) return blocked;
  if (facts.updating) return 'Tamsel installs an update · it opens again by itself';
  if (desktop)
    return loaded ? 'Tamsel’s engine is not answering · reconnecting by itself' : 'Tamsel’s engine is starting…';
  const asOf = cachedAt ?? (loaded && downSince);
  const parts = [
    `${pcCalled(facts)} not reachable`,
    limit > now
      ? `the meeting server’s daily limit is used up · normal again by ${timeOfDay(limit)} at the latest`
      : facts.addressIsLost
        ? 'scan the code again on the PC'
        : 'reconnecting by itself',
    asOf && `as of ${timeOrDayTime(asOf, undefined, now)}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

function pcCalled({ pc, isColleagues }: ConnectionFacts): string {
  return pc || (isColleagues ? 'The company’s PC' : 'Your PC');
}

/** What only the person can end. */
function blockedText({ waitsFor, holder }: Extract<RuntimeStatus, { state: 'starting' }>): string | undefined {
  if (waitsFor === 'keyring') return 'Tamsel waits for your keyring · answer the system’s question for its password';
  const process = holder ? ` (process ${holder})` : '';
  return waitsFor === 'company'
    ? `This company is already running without a window${process} · end that process, and this window goes on by itself`
    : undefined;
}

/** While a chat is open, its header tells of a lost link instead. */
export function connectionNotice(facts: ConnectionFacts): StatusNotice | undefined {
  const { open, loadError, refused, chatOpen } = facts;
  const notice = { id: 'connection', priority: noticePriority.connection };
  const refusal = refusalTexts[refused ?? 0];
  if (refusal) return { ...notice, tone: 'warn', text: `${pcCalled(facts)} ${refusal}` };
  if (open) return loadError && loadError !== lostText ? { ...notice, tone: 'error', text: loadError } : undefined;
  const text = connectionText(facts);
  return text && !chatOpen ? { ...notice, tone: 'info', text } : undefined;
}
