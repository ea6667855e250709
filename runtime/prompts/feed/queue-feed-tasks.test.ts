import { expect, test } from 'vitest';
import { localDate } from '../../../common/time/local-time.ts';
import { queueFeedTasks } from './queue-feed-tasks.ts';
import { companyWithShippedTexts } from './shipped.test-support.ts';
import { feedTextHash } from './text-manifest.ts';

const brief = '<!-- note -->\nFirst.\n# Check the backups\r\nThen.';

async function shipping(entries: Record<string, object>) {
  const company = await companyWithShippedTexts();
  const { services } = company;
  const date = localDate(services.clock.now(), 'UTC');
  const paths = Object.keys(entries).map((name) => `tasks/${name}.md`);
  const listed = Object.values(entries).map((entry, at) => [
    paths[at],
    { v: 1, sha256: feedTextHash(brief), date, ...entry },
  ]);
  company.ship({
    'texts.json': JSON.stringify({ format: 1, tasks: Object.fromEntries(listed) }),
    ...Object.fromEntries(paths.map((path) => [path, brief])),
  });
  const given = () => {
    queueFeedTasks(services);
    return Object.keys(entries).filter((name) => services.texts.standards.givenAt(`tasks/${name}.md`));
  };
  return { ...company, given };
}

test('a task goes to the lead once, with the note that it is not from the person', async () => {
  const { given, heard, mara } = await shipping({ backups: {} });
  const tasks = heard('task.upserted');
  given();
  const announced = tasks.length;
  given();
  expect(tasks).toHaveLength(announced);
  expect(tasks[0]).toMatchObject({ title: 'Check the backups', assigneeId: mara, origin: { label: 'From Tamsel' } });
  expect(tasks[0]!.notes).toMatch(/^This task comes from Tamsel's makers.+\n\nFirst\.\nThen\.\n\nWhen I close it/);
});

test('only what is due, fits this app and company, and is what the manifest says', async () => {
  const { given, services } = await shipping({
    fits: { minApp: 'v1.2', maxApp: '1.2.0.1', needs: ['trust', 'feedback'] },
    beforeFounding: { date: '2001-01-01' },
    forNewer: { minApp: '1.10' },
    forOlder: { maxApp: '1' },
    unknownNeed: { needs: ['trust', 'money'] },
    noVersion: { maxApp: 'latest' },
    '../escapes': {},
    tampered: { sha256: '0'.repeat(64) },
    afterReply: { needs: ['reply'] },
  });
  expect([given(), services.log.problems()]).toEqual([['fits'], ['task from Tamsel not given']]);
  services.kv.set('onboarding', 'first-answer', { at: 1, cards: true }, 1);
  expect(given()).toEqual(['fits']);
  services.kv.set('onboarding', 'first-answer', { at: 1 }, 1);
  expect(given()).toEqual(['fits', 'afterReply']);
});
