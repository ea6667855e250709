import { expect, test } from 'vitest';
import { wireNames } from '../../fakes/model-server/model-request.ts';
import { hasStates, splitCall, splittingCompany } from './splitting-company.ts';

test.each(wireNames)('over %s, a part begins as its origin was, or with less of it, or afresh', async (wire) => {
  const { runtime, say, play, group, requestsOf } = await splittingCompany(wire);
  const fork = { context: 'fork' };
  play({
    origin: [
      { tool: 'files.read', args: { path: 'site/index.txt' } },
      splitCall([{ title: 'All', ...fork }, { title: 'Less', ...fork, hideBefore: 't3' }, 'Fresh']),
      'On it.',
    ],
  });
  await say('The password is zebra');
  await hasStates(runtime, 'gathered: done done done');
  expect((await group()).splits.map(({ fork: made }) => made?.how)).toEqual(['ledger', 'ledger', 'fresh']);

  const [all, less, fresh] = ['All', 'Less', 'Fresh'].map((title) => requestsOf(title)[0]!);
  // Word for word, so that the provider finds it in its cache.
  const before = requestsOf('origin')[1]!.entries;
  expect(all!.entries.slice(0, before.length)).toEqual(before);
  expect(all!.entries.at(-1)).toMatchObject({
    role: 'user',
    text: expect.stringMatching(/what came before is me up to my agents\.split call.*My part #1 of 3 – All/s),
  });
  expect(less!.raw).toMatch(/Welcome/);
  expect(less!.raw).not.toMatch(/zebra/);
  expect(fresh!.raw).not.toMatch(/zebra|Welcome/);
  expect(runtime.problems()).toEqual([]);
});
