// An agent that speaks the Agent Client Protocol, for what the real one cannot be made to do: sign in, and misbehave on cue.
// Its login is the file `signed-in` in its home. A prompt's last text is JSON that says what it does.
import { appendFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

const { GEMINI_CLI_HOME, HOME, ACP_SCRIPT = '{}' } = process.env;
const home = GEMINI_CLI_HOME ?? HOME;
/** By method: the `result` or `error` that replaces the usual answer. */
const script = JSON.parse(ACP_SCRIPT);
const questions = new Map();
const send = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

const methods = {
  initialize: () => ({
    result: { authMethods: [{ id: 'gemini-api-key', name: 'Google API key' }, { id: 'oauth-personal' }] },
  }),
  authenticate({ methodId }) {
    if (methodId === 'oauth-personal') writeFileSync(join(home, 'signed-in'), '');
    return { result: {} };
  },
  'session/new': () =>
    existsSync(join(home, 'signed-in'))
      ? { result: { sessionId: `s${Math.random()}` } }
      : { error: { code: -32000, message: 'Authentication required.' } },
  async 'session/prompt'({ sessionId, prompt }) {
    const { updates = [], ask, hang, ...answer } = JSON.parse(prompt.at(-1).text);
    const update = (one) => send({ method: 'session/update', params: { sessionId, update: one } });
    updates.forEach(update);
    if (ask) {
      const options = ['allow_always', 'allow_once', 'reject_once'].map((kind) => ({ kind, optionId: kind }));
      send({ id: sessionId, method: 'session/request_permission', params: { sessionId, toolCall: ask, options } });
      const { outcome } = await new Promise((resolve) => questions.set(sessionId, resolve));
      update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: outcome.optionId } });
    }
    if (hang) await new Promise(() => {});
    return answer.error ? answer : { result: { stopReason: 'end_turn', ...answer } };
  },
};

if (process.argv.includes('--help')) console.log('--acp-mode --experimental-acp');
else if (process.argv.includes('--version')) console.log('1.0.0');
else {
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params, result } = JSON.parse(line);
    if (!method) questions.get(id)(result);
    else appendFileSync(join(HOME, 'heard'), `${JSON.stringify({ method, params })}\n`);
    if (!method || id === undefined) continue;
    Promise.resolve(script[method] ?? methods[method]?.(params) ?? { result: {} }).then((answer) =>
      send({ id, ...answer }),
    );
  }
}
