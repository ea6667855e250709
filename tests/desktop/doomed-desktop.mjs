// A desktop process that only starts its runtime, has an agent begin a long command, and waits to be killed.
import { fork } from 'node:child_process';

const [module, dataDir, command] = process.argv.slice(2);
const runtime = fork(module, [], { serialization: 'advanced', stdio: ['ignore', 'pipe', 'pipe', 'ipc'] });
const secrets = {
  'storage.ready': () => ({ available: true }),
  encrypt: ({ plain }) => ({ cipher: Buffer.from(plain) }),
};
const call = (id, method, params) => runtime.send({ port: 1, said: { id, method, params } });

runtime.on('message', ({ message, said }) => {
  if (message?.type === 'host') {
    const result = secrets[message.op]?.(message.args) ?? {};
    runtime.send({ message: { type: 'host-result', id: message.id, ok: true, result } });
  } else if (message?.type === 'ready') {
    runtime.send({ message: { type: 'connect', client: 'desktop' }, port: 1 });
    call(1, 'chats.list');
  } else if (said?.id === 1) {
    const chat = said.result.find(({ settings }) => settings.direct);
    const body = `[[tool:shell.exec ${JSON.stringify({ command })}]]`;
    call(2, 'messages.send', { conversationId: chat.id, body });
  }
});
const app = { version: '1.0.0', packaged: false, dataDir, executable: process.execPath };
runtime.send({ message: { type: 'init', token: 'launch-token', protocol: 1, offers: [], app } });
