import { onTestFinished, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { asObject } from '../../../../common/json.ts';
import { personFromRow } from '../../../../common/records/person.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { settled } from '../../../../tests/support/test-turns.ts';
import type { EngineRequest } from '../../../engines/contract/engine-request.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
import { FakeEngine } from '../../../engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../../models/accounts/start-accounts.ts';
import { PeopleStore } from '../../../org/people/people-store.ts';
import { twoOpenPcs } from '../../../sync/kinds/tables/two-open-pcs.test-support.ts';
import type { TestPc } from '../../../sync/kinds/two-pcs.test-support.ts';
import { callsOn } from '../../log/calls.test-support.ts';

/** Two PCs of the person with free calls, whose model the test plays. The agents work at home, and Ann is a colleague. */
export async function callingPcs(answer: (text: string, request: EngineRequest) => string | Promise<string>) {
  const { home, laptop, meet } = await twoOpenPcs();
  const pcs = [home, laptop];
  const play = async (request: EngineRequest) => {
    // What was said before stands in front of it.
    const last = request.input.at(-1);
    return { text: await answer((last && 'text' in last && last.text) || '', request), stop: 'done' } as const;
  };
  for (const pc of pcs) {
    pc.engines = new EngineRegistry({ fake: () => new FakeEngine(play) });
    await ensureDemoAccount(pc);
    await pc.catalog.refresh();
    vi.spyOn(pc.devices, 'isOnline').mockReturnValue(true);
  }
  const hire = (name: string) => home.org.create({ name, createdBy: humanId }).id;
  const agents = { Mara: hire('Mara'), Ben: hire('Ben'), Ida: hire('Ida') };
  const ann = 'per_ann00000';
  const person = personFromRow({ id: ann, name: 'Ann', status: 'active', created_at: 1, updated_at: 1 });
  for (const { db } of pcs) new PeopleStore(db).save(person);
  await meet();
  const timers = pcs.map((pc) => callsOn(pc).timers);
  const links = new Map(pcs.map((pc) => [pc, new AbortController()]));
  onTestFinished(() => {
    for (const link of links.values()) link.abort();
  });
  return {
    ...{ home, laptop, pcs, meet, agents, ann },
    async ask(pc: TestPc, method: string, params: object) {
      const answered = await callMethod(pc, method, params, undefined, { signal: links.get(pc)?.signal });
      await settled();
      return asObject(answered);
    },
    /** The page of the PC has none for so long. After ten seconds it counts as gone. */
    async cutLink(pc: TestPc, seconds: number) {
      links.get(pc)?.abort();
      links.set(pc, new AbortController());
      for (const one of timers) await one.pass(seconds * secondMs);
      await settled();
    },
  };
}

/** Mara's chat, called at home. */
export async function movingCall(answer: Parameters<typeof callingPcs>[0]) {
  const { home, laptop, meet, agents, ask } = await callingPcs(answer);
  const chatId = home.chats.create({ title: 'Launch', agentIds: [agents.Mara], createdBy: humanId }).id;
  await meet();
  const on = (pc: TestPc) => async (method: string, params: object) => {
    const answered = await ask(pc, method, params);
    await meet();
    return answered;
  };
  const [atHome, onLaptop] = [on(home), on(laptop)];
  const callId = String((await atHome('calls.start', { conversationId: chatId })).callId);
  const speech = { source: 'endpoint', live: true };
  return {
    ...{ home, laptop, mara: agents.Mara, chatId, callId, atHome, onLaptop },
    say: (where: typeof atHome, body: string) => where('messages.send', { conversationId: chatId, body, speech }),
    moveTo: (where: typeof atHome) => where('calls.start', { conversationId: chatId, callId, takeover: true }),
    /** What stands of it on either PC. */
    record: (pc: TestPc) => pc.calls.log.row(chatId, callId).record,
  };
}
