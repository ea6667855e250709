import { once } from 'node:events';
import { expect, test } from 'vitest';
import { gate } from '../../../fakes/model-server/steps.ts';
import type { MediaAdapter } from './adapters/media-adapter.ts';
import { generateWithModel } from './generate-with-model.ts';
import { generationKinds } from './generation-kinds.ts';
import { makingCompany } from './making.test-support.ts';
import { planImage } from './plans/plan-image.ts';
import { generationTarget } from './routes/generation-target.ts';

test('an adapter that ignores its deadline is aborted, and counts as one that may have billed', async () => {
  const { services, connect } = await makingCompany();
  await connect('fal');
  const target = generationTarget(services, 'music').target!;
  let attempt: AbortSignal | undefined;
  const adapter: MediaAdapter = {
    ...target.adapter,
    generate(_kind, _request, _target, { signal }) {
      attempt = signal;
      return new Promise(() => {});
    },
  };
  await expect(
    generateWithModel(services, { ...target, adapter }, { prompt: 'Piano' }, { timeoutMs: 1 }),
  ).rejects.toMatchObject({
    message: 'Music generation timed out after 1 s.',
    details: { phase: 'sent' },
  });
  expect(attempt?.aborted).toBe(true);
});

test('a queued job that outlasts the limit is cancelled at the provider', async () => {
  const { services, provider, connect, call } = await makingCompany();
  await connect('fal');
  const status = gate();
  provider.answer(/status/, { json: { status: 'IN_PROGRESS' }, wait: status.wait });
  const making = call('media.music', { prompt: 'Slow piano' });
  await expect.poll(() => provider.requests.at(-1)?.path).toContain('status');
  services.clock.advance(generationKinds.music.limitMs);
  status.open();
  expect((await making).text).toMatch(/took longer than the time allowed.* may already have made and charged it/);
  await expect.poll(() => provider.requests.at(-1)?.path).toContain('cancel');
});

test('a picture on the plan that takes too long is cut off', async () => {
  const { services, codex, signInToCodex } = await makingCompany();
  codex.play = async ({ signal }) => {
    if (!signal.aborted) await once(signal, 'abort');
    return { stop: 'interrupted' };
  };
  await expect(planImage(services, await signInToCodex(), { prompt: 'A fox' }, { timeoutMs: 1 })).rejects.toThrow(
    'Image generation with the ChatGPT plan timed out after 1 s.',
  );
});
