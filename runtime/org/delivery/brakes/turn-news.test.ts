import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { testTurns } from '../../../../tests/support/test-turns.ts';
import { journalFile } from './journal-file.test-support.ts';
import { broughtNews } from './turn-news.ts';

test('a file that is written again and again is new once, however long that goes on', async () => {
  const { services, ben } = await testTurns();
  const news = Array.from({ length: 4 }, (_, nth) => {
    const { id } = services.runs.start({ agentId: ben, trigger: 'schedule' });
    journalFile(services, id, 'count.txt', String(nth));
    const isNew = broughtNews(services, id);
    services.clock.advance(4 * dayMs);
    return isNew;
  });
  expect(news).toEqual([true, false, false, false]);
});
