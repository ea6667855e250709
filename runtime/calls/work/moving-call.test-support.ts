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
import type { TestPc } from '../../sync/kinds/two-pcs.test-support.ts';
import { callsOn } from '../log/calls.test-support.ts';

/** A free call in Mara's chat, begun at home. The person has a laptop too, and the test plays the model. */
export async function movingCall(answer: (text: string) => string | Promise<string>) {
  const { home, laptop, meet } = await twoOpenPcs();
  const play = async ({ input }: EngineRequest) => {
    // What was said before stands in front of it.
    const last = input.at(-1);
    return { text: await answer((last && 'text' in last && last.text) || ''), stop: 'done' } as const;
  };
  for (const pc of [home, laptop]) {
    pc.engines = new EngineRegistry({ fake: () => new FakeEngine(play) });
    await ensureDemoAccount(pc);
    await pc.catalog.refresh();
    vi.spyOn(pc.devices, 'isOnline').mockReturnValue(true);
    callsOn(pc);
    pc.calls.reconcile();
  }
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  const link = new AbortController();
  onTestFinished(() => link.abort());
  const on = (pc: TestPc) => async (method: string, params: object) => {
    const answered = await callMethod(pc, method, params, undefined, { signal: link.signal });
    await settled();
    await meet();
    return asObject(answered);
  };
  const [atHome, onLaptop] = [on(home), on(laptop)];
  const callId = String((await atHome('calls.start', { conversationId: chatId })).callId);
  const speech = { source: 'endpoint', live: true };
  return {
    home,
    laptop,
    mara,
    chatId,
    callId,
    atHome,
    onLaptop,
    say: (where: typeof atHome, body: string) => where('messages.send', { conversationId: chatId, body, speech }),
    moveTo: (where: typeof atHome) => where('calls.start', { conversationId: chatId, callId, takeover: true }),
    /** What stands of it on either PC. */
    record: (pc: TestPc) => pc.calls.log.row(chatId, callId).record,
  };
}
