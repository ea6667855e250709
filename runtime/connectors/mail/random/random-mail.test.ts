import { test } from 'vitest';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import { playRandomMail } from './random-agent.test-support.ts';

// For a long run: MAILS=2000 FIRST_MAIL=1000 npx vitest run --project modules runtime/connectors/mail/random
const [count, first] = [Number(process.env.MAILS ?? 12), Number(process.env.FIRST_MAIL ?? 1)];

test(
  'an agent that writes over bad lines sends nothing twice, and hears of all mail',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playRandomMail(seed);
  },
  timeForRuns(count),
);
