// An app that is a program: the protocol maker's own server over standard streams. Its first argument says how it misbehaves.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

const [manner] = process.argv.slice(2);
const server = new Server({ name: 'Fake program', version: '1.0' }, { capabilities: { tools: {} } });
const answer = (value) => ({ content: [{ type: 'text', text: JSON.stringify(value) }] });

const tools = {
  echo: answer,
  env: () => answer(Object.keys(process.env).sort()),
  hang: (_, signal) => new Promise((resolve) => signal.addEventListener('abort', () => resolve(answer('stopped')))),
  die() {
    process.stderr.write(`starting\nError: API_KEY=${process.env.APP_PASS} was denied\n`, () => process.exit(1));
    return new Promise(() => {});
  },
  flood() {
    const piece = 'x'.repeat(1024 * 1024);
    for (let count = 0; count < 20; count++) process.stdout.write(piece);
    process.stdout.write('\n');
    return answer('still here');
  },
};
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: Object.keys(tools).map((name) => ({ name, inputSchema: { type: 'object' } })),
}));
server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) =>
  tools[params.name](params.arguments, signal),
);

if (manner === 'chatty') console.log('Welcome!');
// Saves its work when its input ends.
if (manner === 'saving') {
  process.stdin.once('end', () => setTimeout(() => writeFileSync(join(process.env.HOME, 'saved'), ''), 300));
}
// Stays when its input ends, as some do.
if (manner === 'stubborn') setInterval(() => {}, 1000);
await server.connect(new StdioServerTransport());
