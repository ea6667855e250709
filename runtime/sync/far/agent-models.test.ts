import { expect, test, vi } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { wishesFor } from '../../models/next-model.ts';
import { mayStandIn } from '../../models/routing/policy/bond.ts';
import { takeModelStep } from './agent-models.ts';

test('what the person does about the models of an agent reaches the PC where it works', async () => {
  const [laptop, home] = [await testCompany(), await testCompany()];
  const { services, ben: agentId } = laptop;
  services.pcs.store.upsert(testDevice('home', { status: 'online' }));
  services.agents.update(agentId, { deviceId: 'home' });
  services.devices.isOnline = () => true;
  services.devices.call = async (_, __, step) =>
    takeModelStep(home.services, { ...(step as object), agentId: home.ben }) as never;
  const tried = vi.spyOn(home.services.accounts, 'tryAgain');

  const policy = { pin: 'ollama:small' };
  home.services.agents.update(home.ben, { modelPolicy: policy });
  await callMethod(services, 'models.setPolicy', { agentId, policy, now: true });
  expect(wishesFor(home.services, home.ben)).toMatchObject({ modelId: policy.pin, now: true });
  await callMethod(services, 'models.letOther', { agentId });
  expect(mayStandIn(home.services.kv, home.ben, { by: 'agent', modelId: policy.pin })).toBe(true);

  const line = laptop.say(laptop.chat([agentId]), 'No', { authorId: agentId, runId: 'run_1' });
  services.db.run("UPDATE messages SET state = 'failed' WHERE id = ?", [line.id]);
  vi.spyOn(services.runs, 'get').mockReturnValue({ accountId: 'acc_1' } as never);
  await callMethod(services, 'messages.retry', { messageId: line.id });
  expect(tried).toHaveBeenCalledWith('acc_1');

  services.devices.call = () => Promise.reject(new Error('Home is offline.'));
  await expect(callMethod(services, 'models.letOther', { agentId })).rejects.toThrow('Home is offline.');
});
