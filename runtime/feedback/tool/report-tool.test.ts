import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SecurityRequestView } from '../../../common/records/security-request.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { decodePng } from '../../../machine/png/png-codec.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { sample } from '../../media/samples.test-support.ts';
import { feedbackRuntime } from '../feedback.test-support.ts';

const bug = { kind: 'bug', text: 'The list is empty.' };

async function reporter(answer: 'once' | 'decline' = 'once') {
  const runtime = await feedbackRuntime();
  const { services } = runtime;
  const agentId = services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  /** What the person was shown before they said yes. */
  const asked: SecurityRequestView[] = [];
  services.bus.on('task.upserted', ({ status }) => {
    const [request] = status === 'open' ? services.security.requests() : [];
    if (!request) return;
    asked.push(request);
    queueMicrotask(() => services.security.answer(request.id, answer));
  });
  const report = async (args: JsonObject = {}, taskId?: string) => {
    const { text, isError } = await toolsOf(services, agentId, { taskId })('feedback.report', { ...bug, ...args });
    return isError ? text : JSON.parse(text.split('\n')[0] ?? '');
  };
  const picture = (name: string) => {
    const path = join(services.paths.workspace, name);
    writeFileSync(path, sample(name));
    return path;
  };
  return { ...runtime, agentId, report, picture, asked };
}

test('an agent reports with a covered image, and hears what could not go along', async () => {
  const { report, picture, opened, services, asked } = await reporter();
  const { id: stored } = await services.files.put(sample('picture.webp'), 'mine.webp');
  services.clock.advance(minuteMs);
  const [png, jpg] = [picture('picture.png'), picture('picture.jpg')];
  const corner = { x: 0, y: 0, width: 0.5, height: 0.25 };
  const answer = await report({
    fileIds: [stored],
    paths: [png, jpg, '.'],
    cover: [
      { image: png, ...corner },
      { image: jpg, ...corner },
    ],
  });
  const [sent] = await opened();
  expect(answer).toEqual({
    ok: true,
    number: String(sent?.id).slice(0, 8).toUpperCase(),
    images: 2,
    notSent: [
      `"${jpg}" is not sent: its blocks cannot be painted here (this runtime has no media analyzer, and only a PNG is covered without one).`,
      '"." is not sent: there is no file at this path.',
    ],
  });
  const [whole, covered] = sent!.images as { mime: string; base64: string }[];
  const shown = await Promise.all(asked.flatMap(({ pictures = [] }) => pictures.map((id) => services.files.read(id))));
  expect(shown.map((bytes) => bytes.toString('base64'))).toEqual([whole!.base64, covered!.base64]);
  await report({ text: 'Only words' });
  expect(asked).toMatchObject([{ text: bug.text, onceOnly: true }]);
  expect(Buffer.from(whole!.base64, 'base64')).toEqual(sample('picture.webp'));
  const original = (await decodePng(sample('picture.png')))!;
  const { width, height, channels } = original;
  const expected = Buffer.from(original.pixels);
  for (let row = 0; row < height / 4; row++) {
    expected.fill(0, row * width * channels, (row + 0.5) * width * channels);
  }
  expect((await decodePng(Buffer.from(covered!.base64, 'base64')))?.pixels).toEqual(expected);

  services.clock.advance(2 * minuteMs);
  services.files.reconcileOrphans();
  await services.files.reclaimer.idle();
  // The answered question still shows what went.
  const kept = asked.flatMap(({ pictures = [] }) => pictures);
  expect(
    services.media.library
      .list({})
      .map(({ fileId }) => fileId)
      .sort(),
  ).toEqual([...new Set([stored, ...kept])].sort());
});

test('of a picture that the person declines, only what they were shown stays', async () => {
  const { report, picture, asked, services, opened } = await reporter('decline');
  const png = picture('picture.png');
  await report({ paths: [png], cover: [{ image: png, x: 0, y: 0, width: 1, height: 0.5 }] });
  expect(await opened()).toEqual([]);
  services.clock.advance(2 * minuteMs);
  services.files.reconcileOrphans();
  await services.files.reclaimer.idle();
  expect(services.media.library.list({}).map(({ fileId }) => fileId)).toEqual(asked[0]?.pictures);
});

test('a problem is reported once a day, and five a day at most, also in calls that run side by side', async () => {
  const { report, store, services } = await reporter();
  const [first, twin] = await Promise.all([report(), report({ text: 'THE  list\nis empty. ' })]);
  expect(twin).toEqual({
    ok: true,
    number: first.number,
    note: 'Already reported in the last 24 hours; counted again – the earlier report with its images stands.',
  });
  const more = await Promise.all([1, 2, 3, 4, 5].map((count) => report({ text: `Problem ${count}` })));
  expect(more.at(-1)).toBe(
    'I already filed 5 feedback reports in the last 24 hours; I mention the problem in my reply instead.',
  );
  expect(await report()).toMatchObject({ number: first.number });
  expect(store.documents.size).toBe(5);
  services.clock.advance(dayMs);
  expect(await report()).not.toHaveProperty('note');
});

test('a failed report may be sent again at once, and one without a connection goes by itself', async () => {
  const { report, store } = await reporter();
  store.broken = 404;
  expect(await report()).toEqual({ ok: false, note: 'Not sent: The feedback mailbox refused this report.' });
  store.broken = 503;
  expect(await report()).toEqual({
    ok: true,
    number: expect.stringMatching(/^[\dA-F]{8}$/),
    images: 0,
    queued: true,
    note: 'No connection now: it is kept and goes by itself – I do not send it again.',
  });
});

test('the screen is made smaller until it fits, and covered by the host', async () => {
  const { report, services, opened } = await reporter();
  expect(await report({ screen: true })).toMatchObject({
    notSent: ['The screen is not sent: this PC offers no screen here.'],
  });
  services.tools.register({
    name: 'computer.screenshot',
    description: '',
    inputSchema: {},
    category: 'read',
    does: 'reads',
    shows: 'inside',
    needs: {},
    describe: () => ({ summary: '', reversible: true, external: false }),
    run: () => ({
      content: [{ type: 'image', mime: 'image/png', dataBase64: sample('picture.png').toString('base64') }],
    }),
  });
  const jobs: object[] = [];
  services.host.media = {
    image: async (job) => {
      jobs.push({ maxPx: job.maxPx, cover: job.cover });
      const data = job.maxPx === 1568 ? Buffer.alloc(750_000) : sample('picture.jpg');
      return { mime: 'image/jpeg', data, width: job.maxPx, height: 900 };
    },
  };
  const cover = [{ image: 'screen', x: 0, y: 0.5, width: 1, height: 0.5 }];
  expect(await report({ text: 'With a screen', screen: true, cover })).toMatchObject({ ok: true, images: 1 });
  expect(jobs).toEqual([1568, 1262].map((maxPx) => ({ maxPx, cover: [{ x: 0, y: 0.5, w: 1, h: 0.5 }] })));
  expect((await opened()).at(-1)).toMatchObject({ images: [{ mime: 'image/jpeg' }] });
});

test.each([
  [{ screen: true, fileIds: Array(6).fill('a') }, 'A report carries at most 6 images; I send 7.'],
  [
    { cover: [{ image: 'screen', x: 0, y: 0, width: 1, height: 1 }] },
    'A block names "screen", which is not among the images I send: its image is "screen", or a fileId or path exactly as I passed it.',
  ],
  [
    { screen: true, cover: [{ image: 'screen', x: 0.5, y: 0, width: 0.6, height: 1 }] },
    'The block at 0.5,0 (0.6×1) on "screen" reaches past its image: x, y, width and height are fractions 0..1 of the image, x + width and y + height at most 1.',
  ],
])('%j is refused before anything is sent', async (args, refusal) => {
  const { report, store } = await reporter();
  expect(await report(args)).toBe(refusal);
  expect(store.requests).toEqual([]);
});

test('the report on a task from the maker names its text', async () => {
  const { report, services, opened, agentId } = await reporter();
  const task = { title: 'Try it', assigneeKind: 'agent', assigneeId: agentId, createdBy: 'system' } as const;
  await report({}, services.tasks.create(task, { clientId: 'feed:tasks/try.md' }).id);
  expect(await opened()).toMatchObject([{ task: 'tasks/try.md' }]);
});

test('where the person closed the way, no agent reports', async () => {
  const { report, services, store } = await reporter();
  services.settings.update({ security: { feedback: 'no' } });
  expect(await report()).toBe(
    "Feedback to Tamsel's maker is off here (Secure mode, or switched off), so nothing goes to the maker.",
  );
  expect(store.requests).toEqual([]);
});

test('the person may close the way while the images are prepared', async () => {
  const { report, services, store, picture } = await reporter();
  services.host.media = {
    image: async () => {
      services.settings.update({ security: { feedback: 'no' } });
      return { mime: 'image/jpeg', data: sample('picture.jpg'), width: 48, height: 32 };
    },
  };
  expect(await report({ paths: [picture('picture.jpg')] })).toContain('is off here');
  expect(store.requests).toEqual([]);
});
