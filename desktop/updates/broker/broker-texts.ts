import type { BrokerReport } from '../../../common/desktop/port-messages.ts';

export type BrokerOutcome = BrokerReport['state'];

const offered = 'Settings › General offers it';
const offeredUpdate = 'Settings › General offers the update';
const olderRuns = 'desktop broker update available: the older broker keeps running,';

interface Texts {
  setUp: string;
  update?: string;
  /** While nobody could tell whether there is a broker. */
  unreadable?: string;
}

const texts: Record<BrokerOutcome, Texts> = {
  installed: { setUp: 'desktop broker setup: installed and running' },
  'other-user': {
    setUp:
      'desktop broker: set up by another Windows user of this PC and serves only that user – nothing to set up here; Windows is not asked',
  },
  later: {
    setUp: `desktop broker setup: not set up, the person chose Later – ${offered}; Windows is not asked`,
    update: `${olderRuns} the person chose Later – ${offeredUpdate}; Windows is not asked`,
    unreadable: `desktop broker setup: the check could not read the broker's state, the person chose Later – ${offered}; Windows is not asked`,
  },
  declined: {
    setUp: `desktop broker setup: the Windows prompt got no Yes – ${offered}; Windows is not asked again by itself`,
    update: `${olderRuns} the Windows prompt got no Yes – ${offeredUpdate}; Windows is not asked again by itself`,
  },
  unanswered: {
    setUp: `desktop broker setup: the Windows prompt got no answer in time, the request was ended – ${offered}; Windows is not asked again by itself`,
    update: `${olderRuns} the Windows prompt got no answer in time – ${offeredUpdate}; Windows is not asked again by itself`,
  },
  failed: { setUp: 'desktop broker setup failed', update: 'desktop broker update failed' },
};

export interface BrokerDetail {
  code?: number;
  reason?: string;
  detail?: string;
}

export function outcomeLine(
  outcome: BrokerOutcome,
  { older, unreadable }: { older: boolean; unreadable: boolean },
  { code, reason, detail }: BrokerDetail,
): string {
  const { setUp, update, unreadable: unread } = texts[outcome];
  const text = (older && update) || (unreadable && unread) || setUp;
  const facts = [code !== undefined && `exit ${code}`, reason && `reason: ${reason}`].filter(Boolean).join(', ');
  return `${text}${facts && ` (${facts})`}${detail ? `: ${detail}` : ''}`;
}
