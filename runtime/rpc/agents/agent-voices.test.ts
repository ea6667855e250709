import { expect, test } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { makingCompany } from '../../media/making/making.test-support.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';

test('a sample needs a speech model, and is paid for once', async () => {
  const { services, provider, connect } = await makingCompany();
  const sample = (voice: string) => callMethod(services, 'agents.voiceSample', { voice });
  await expect(sample('nobody')).rejects.toThrow('This voice is not on the list.');
  await expect(sample('cedar')).rejects.toThrow('Add an OpenAI or Gemini key');
  await connect('openai');
  const first = await sample('CEDAR');
  expect(first.mime).toMatch(/^audio\//);
  expect(await sample('cedar')).toEqual(first);
  expect(provider.posts).toHaveLength(1);
});

test("an agent takes the voice of its tone on the accounts' provider", async () => {
  const { services, mara } = await makingCompany();
  services.accounts.save(anAccount({ id: 'gemini', provider: 'google' }));
  await callMethod(services, 'agents.update', { id: mara, patch: { voice: { name: 'cedar' } } });
  const voices = await callMethod(services, 'agents.voices');
  expect(voices).toHaveLength(8);
  expect(voices[0]).toMatchObject({ id: 'Charon', takenBy: ['Mara'] });
});
