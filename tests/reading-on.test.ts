import { expect, test } from 'vitest';
import { gate, type Responder } from '../fakes/model-server/steps.ts';
import { encodePng } from '../machine/png/png-codec.ts';
import { lyingZip, pdfOf } from '../runtime/media/samples.test-support.ts';
import { splitCall, splittingCompany, through } from './splits/splitting-company.ts';
import { allSaid, readsOn } from './support/reads-on.ts';
import { talkToModel } from './support/talk-to-model.ts';

test('an agent reads attached contacts and pages to the last one', async () => {
  const row = (n: number) =>
    `<table:table-row><table:table-cell><text:p>Contact ${n}, Street ${n}</text:p></table:table-cell></table:table-row>`;
  const rows = Array.from({ length: 5000 }, (_, n) => row(n + 1)).join('');
  const contacts = lyingZip(
    'content.xml',
    `<office:spreadsheet><table:table>${rows}</table:table></office:spreadsheet>`,
  );
  const pages = pdfOf(Array.from({ length: 120 }, (_, n) => `Page ${n + 1} says ${'x'.repeat(70)}`));

  const { runtime, model, say, runsAre } = await talkToModel('chat', { server: { respond: readsOn() } });
  const upload = async (name: string, bytes: Buffer) =>
    (await runtime.call('files.upload', { name, dataBase64: bytes.toString('base64') })).id;
  const attachments = [
    { fileId: await upload('contacts.ods', contacts) },
    { fileId: await upload('contract.pdf', pages) },
  ];
  await say('Read these', { attachments });
  await runsAre('done');
  const known = allSaid(model.requests);
  const missing = (what: string, count: number) =>
    Array.from({ length: count }, (_, n) => `${what} ${n + 1}`).filter(
      (one) => !known.includes(`${one}${what === 'Page' ? ' says' : ','}`),
    );
  expect([missing('Contact', 5000), missing('Page', 120)]).toEqual([[], []]);
  expect(runtime.problems()).toEqual([]);
});

test('of twenty photos each that the model sees has its name, and the others say how to see them', async () => {
  const { runtime, model, say, runsAre } = await talkToModel('chat', {
    server: { models: ['gpt-5'], respond: () => 'Nice.' },
  });
  const photo = (n: number) => encodePng({ width: 2, height: 2, channels: 3, pixels: Buffer.alloc(12, n + 1) });
  const photos = await Promise.all(Array.from({ length: 20 }, (_, n) => photo(n)));
  const uploads = photos.map((bytes, n) =>
    runtime.call('files.upload', { name: `photo ${n + 1}.png`, dataBase64: bytes.toString('base64') }),
  );
  const attachments = (await Promise.all(uploads)).map(({ id }) => ({ fileId: id }));
  await say('Which is the best?', { attachments });
  await runsAre('done');
  const sent = JSON.stringify(model.requests[0]?.body);
  const seen = photos.flatMap((bytes, n) => {
    const at = sent.indexOf(bytes.toString('base64'));
    return at < 0 ? [] : [[n + 1, Number(/.*\[Image: photo (\d+)\.png\]/s.exec(sent.slice(0, at))?.[1])]];
  });
  expect(seen).toEqual([13, 14, 15, 16, 17, 18, 19, 20].map((n) => [n, n]));
  expect(sent.match(/not attached here; media\.view shows it/g)).toHaveLength(12);
});

test('an agent reads a long result of its part to the end', async () => {
  const { play, say, answers, requestsOf } = await splittingCompany();
  const lines = Array.from({ length: 4000 }, (_, n) => `Finding ${n + 1} stands here.`);
  const readOn = readsOn();
  const next: Responder = (request) => readOn(request);
  play({
    origin: [splitCall(['Report'], { wait: true }), through('agents.split_results', { idx: 1 }), next, next, next],
    Report: [lines.join('\n')],
  });
  await say('Write the report');
  await expect.poll(answers).toMatchObject([{ body: 'Read.' }]);
  const known = allSaid(requestsOf('origin'));
  expect(lines.filter((line) => !known.includes(line))).toEqual([]);
});

test('a lead who was at work hears of all that ended meanwhile, and reads each result whole', async () => {
  const busy = gate();
  const readings: (() => ReturnType<typeof through>)[] = [];
  const respond: Responder = ({ news }) => {
    if (news.includes('Begin')) return [busy, 'On it.'];
    for (const [, id] of news.matchAll(/finished \([^)]*\) "To-do \d" \(([\d.]+)\)/g))
      readings.push(() => through('tasks.list', { id }));
    return readings.shift()?.() ?? 'Read.';
  };
  const { page, agentId, model, say, working } = await talkToModel('chat', { server: { respond } });
  await say('Begin');
  await expect.poll(() => model.requests.length).toBe(1);
  const quest = await page.call('tasks.create', { title: 'The fair', kind: 'quest', to: agentId });
  const results = Array.from(
    { length: 6 },
    (_, n) => `Result ${n + 1}: ${'word '.repeat(380)}and its last word ${n + 1}.`,
  );
  for (const [n, note] of results.entries()) {
    const { id } = await page.call('tasks.create', { title: `To-do ${n + 1}`, to: 'me', parentId: quest.id });
    await page.call('tasks.finish', { id, note });
  }
  busy.open();
  await expect
    .poll(() => results.filter((text) => !allSaid(model.requests).includes(text)), { timeout: 30_000 })
    .toEqual([]);
  await expect.poll(working).toEqual([]);
});
