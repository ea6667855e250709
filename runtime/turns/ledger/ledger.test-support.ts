import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { chatDelta } from '../input/chat-delta.ts';
import { AttemptRecord } from './record/attempt-record.ts';
import { inputPieces } from './record/input-pieces.ts';

/** Mara's thread, filled turn by turn as an attempt would fill it. */
export async function marasThread() {
  const company = await testCompany();
  const { services, mara } = company;
  const room = company.chat([mara]);
  const store = services.ledger.store(mara, 'main');
  return {
    ...company,
    room,
    store,
    items: () => services.ledger.items(mara, 'main'),
    /** A finished turn: the person's line, one call for each output, and an answer. */
    past(body: string, ...outputs: string[]) {
      const line = company.say(room, body);
      const runId = services.runs.start({ agentId: mara, trigger: 'message' }).id;
      const record = new AttemptRecord(services, store, { runId, origin: { engine: 'fake', model: 'fake-1' } });
      record.open(inputPieces(services, { type: 'text', text: chatDelta(services, mara, room, line.seq - 1).text }));
      for (const [index, output] of outputs.entries()) {
        const [name, callId] = ['files.read', `call_${index}`];
        services.runs.item(runId, { kind: 'tool_call', name, data: { callId, args: {}, summary: 'Read' } });
        services.runs.item(runId, { kind: 'tool_result', name, data: { callId, ok: true, output } });
      }
      record.close({ stop: 'done', text: 'Done.' });
      services.runs.end(runId, { status: 'done' });
      services.clock.advance(1000);
      return { line, runId };
    },
    /** Starts the turn in which Mara uses her tools. */
    tools() {
      const call = toolsOf(services, mara);
      return async (...args: Parameters<typeof call>) => (await call(...args)).text;
    },
  };
}
