import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { Keepsake } from '../../engines/contract/engine-request.ts';
import { chatDelta } from '../input/chat-delta.ts';
import { AttemptRecord } from './record/attempt-record.ts';
import { inputPieces } from './record/input-pieces.ts';

/** Mara's thread, filled turn by turn as an attempt would fill it. */
export async function marasThread() {
  const company = await testCompany();
  const { services, mara } = company;
  const room = company.chat([mara]);
  const store = services.ledger.store(mara, 'main');
  /** A finished turn: the person's line, one call for each output, and an answer. */
  const turn = (kept: Keepsake | undefined, body: string, outputs: string[], answer = 'Done.') => {
    const line = company.say(room, body);
    const runId = services.runs.start({ agentId: mara, trigger: 'message' }).id;
    const record = new AttemptRecord(services, store, { runId, origin: { engine: 'fake', model: 'fake-1' } });
    record.open(
      inputPieces(services, { type: 'text', text: chatDelta(services, mara, room, line.seq - 1, { runId }).text }),
    );
    if (kept) record.step('', kept);
    for (const [index, output] of outputs.entries()) {
      const [name, callId] = ['files.read', `${runId}_${index}`];
      services.runs.item(runId, { kind: 'tool_call', name, data: { callId, args: {}, summary: 'Read' } });
      services.runs.item(runId, { kind: 'tool_result', name, data: { callId, ok: true, output } });
    }
    record.close({ stop: 'done', text: answer });
    services.runs.end(runId, { status: 'done' });
    services.clock.advance(1000);
    return { line, runId };
  };
  return {
    ...company,
    room,
    store,
    items: () => services.ledger.items(mara, 'main'),
    past: (body: string, ...outputs: string[]) => turn(undefined, body, outputs),
    answered: (body: string, answer: string) => turn(undefined, body, [], answer),
    /** On a service that wants something back with the calls. */
    thoughtful: (kept: Keepsake, body: string, ...outputs: string[]) => turn(kept, body, outputs),
    /** Starts the turn in which Mara uses her tools. */
    tools() {
      const call = toolsOf(services, mara);
      return async (...args: Parameters<typeof call>) => (await call(...args)).text;
    },
  };
}
