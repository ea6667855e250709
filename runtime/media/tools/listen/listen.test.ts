import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { gate } from '../../../../fakes/model-server/steps.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { companyWithModels } from '../../../models/helper-calls/helper-calls.test-support.ts';
import { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { soundFile } from '../../audio/wav-file.ts';
import { mp3Seconds } from '../../facts/probe-mp3.ts';
import { MediaRepo } from '../../media-repo.ts';
import { sample } from '../../samples.test-support.ts';

async function listening(name = 'talk.wav', bytes = soundFile(new Float32Array(160_000).fill(0.1), 16_000)) {
  const company = await companyWithModels();
  const { services } = company;
  const agentId = services.agents.create({ name: 'Mara', createdBy: 'human' }).id;
  const { id: fileId } = await services.files.put(bytes, name);
  await services.media.idle();
  const call = toolsOf(services, agentId);
  return {
    ...company,
    fileId,
    call,
    listen: (more: object = {}) => call('media.listen', { fileId, question: 'Who speaks?', ...more }),
    spent: () => services.spend.list().map((entry) => [entry.agentId === agentId, entry.amount]),
  };
}

test('a paid model listens only while paid use is on, and its cost is the agent’s, once', async () => {
  const { services, connect, allowPaid, listen, spent, fileId, call } = await listening();
  expect((await listen()).structured).toMatchObject({
    heardBy: 'this PC (no listening model connected)',
    heard: '0:00–0:10 of 0:10',
  });
  const { server } = await connect('gemini-2.5-flash');
  expect((await listen()).structured).toMatchObject({ listener: expect.stringMatching(/^Paid use is off/) });
  expect(server.requests).toEqual([]);

  allowPaid(true);
  const effect = services.tools
    .get('media.listen')
    ?.describe(
      { fileId },
      { ...call.turn, services, callId: 'a', reader: new TurnReader(services, call.turn.agent.id, call.turn.runId) },
    );
  expect(effect).toMatchObject({
    summary: expect.stringContaining('(about 0.02 USD)'),
    reversible: false,
    external: true,
  });
  server.reply('A dog.');
  expect((await listen({ fileId: `media:${fileId}#t=2,5` })).structured).toMatchObject({
    answer: 'A dog.',
    heard: '0:02–0:05 of 0:10',
    more: 'The recording goes on after 0:05: call media.listen again with start 5 for the next part.',
    costUsd: 0.02,
  });
  expect(server.requests[0]?.raw).toContain('the audio starts at 0:02 of the recording');
  expect(spent()).toEqual([[true, 0.02]]);
  expect(readdirSync(services.paths.temp).filter((name) => name.startsWith('listen-'))).toEqual([]);
});

test('a paid call that is stopped is followed to its end and booked', async () => {
  const { connect, allowPaid, listen, spent, call } = await listening();
  const { server } = await connect('gemini-2.5-flash');
  allowPaid(true);
  const answer = gate();
  server.reply([answer, 'A dog.']);
  const result = listen();
  await expect.poll(() => server.requests).toHaveLength(1);
  call.stop();
  expect(await result).toMatchObject({ isError: true, effect: { status: 'unknown' } });
  answer.open();
  await expect.poll(spent).toEqual([[true, 0.02]]);
});

test('a compressed recording goes whole, or in parts of its first 30 minutes where the host decodes it', async () => {
  const { services, connect, listen, fileId } = await listening('song.mp3', sample('sound.mp3'));
  const { server } = await connect('gemini-2.5-flash', { free: true });
  await listen();
  expect(server.requests[0]?.raw).toContain(sample('sound.mp3').toString('base64'));
  expect(mp3Seconds(sample('sound.mp3'))).toBeCloseTo((services.media.library.get(fileId)?.durationMs ?? 0) / 1000, 0);

  new MediaRepo(services.db).setFacts(fileId, { durationMs: 2_400_000 }, 1);
  for (const [span, refusal] of [
    [{ start: 0, end: 600 }, 'this format needs the desktop app'],
    [{ start: 5, end: 5 }, 'The span ends before it starts'],
    [{ start: 2400 }, 'The recording is only 40:00 long'],
    [{ start: 1800 }, 'Only the first 30 minutes'],
  ] as const) {
    expect((await listen(span)).text).toContain(refusal);
  }
  services.host.media = {
    audio: async ({ startMs, maxMs }) => ({
      pcm: Buffer.alloc(maxMs * 32),
      durationMs: 2_400_000,
      startMs,
      partial: true,
    }),
  };
  expect((await listen({ start: 1790 })).structured).toMatchObject({
    heard: '29:50–30:00 of 40:00',
    more: expect.stringContaining('after 30:00, but later parts of it cannot be decoded here'),
  });
});
