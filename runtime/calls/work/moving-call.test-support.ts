import { onTestFinished, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';
import { EngineRegistry } from '../../engines/engine-registry.ts';
import { FakeEngine } from '../../engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../models/accounts/start-accounts.ts';
import { twoOpenPcs } from '../../sync/kinds/tables/two-open-pcs.test-support.ts';
import { callsOn } from '../log/calls.test-support.ts';

/** A free call of Mara's chat, and two PCs of the person that it may be on. She works at home. */
export async function movingCall(answer: (request: EngineRequest) => string) {
  const { home, laptop, meet } = await twoOpenPcs();
  for (const pc of [home, laptop]) {
    pc.engines = new EngineRegistry({
      fake: () => new FakeEngine((request) => ({ text: answer(request), stop: 'done' })),
    });
    await ensureDemoAccount(pc);
    await pc.catalog.refresh();
    vi.spyOn(pc.devices, 'isOnline').mockReturnValue(true);
  }
  const mara = home.org.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  const [here, there] = [callsOn(home), callsOn(laptop)];
  const link = new AbortController();
  onTestFinished(() => link.abort());
  const on = (pc: typeof home) => async (method: string, params: object) => {
    const answered = await callMethod(pc, method, params, undefined, { signal: link.signal });
    await settled();
    await meet();
    return answered;
  };
  const atHome = on(home);
  const onLaptop = on(laptop);
  const callId = String(asObject(await atHome('calls.start', { conversationId: chatId })).callId);
  const speech = { source: 'endpoint', live: true };
  return {
    ...{ home, laptop, here, there, meet, mara, chatId, callId, atHome, onLaptop },
    say: (ask: typeof atHome, body: string) => ask('messages.send', { conversationId: chatId, body, speech }),
    moveTo: (ask: typeof atHome) => ask('calls.start', { conversationId: chatId, callId, takeover: true }),
    /** What stands of it on either PC. */
    record: (pc: typeof home) => pc.calls.log.row(chatId, callId).record,
  };
}
