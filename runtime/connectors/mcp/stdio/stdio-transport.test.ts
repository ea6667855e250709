import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ProcessSupervisor } from '../../../../machine/processes/process-supervisor.ts';
import { McpClient } from '../client/mcp-client.ts';
import { type McpStdioTarget, McpStdioTransport } from './stdio-transport.ts';

const program = fileURLToPath(new URL('../../../../fakes/mcp-program.mjs', import.meta.url));

async function startProgram(target: Partial<McpStdioTarget> = {}) {
  const supervisor = new ProcessSupervisor();
  onTestFinished(() => supervisor.killAll());
  const client = new McpClient({ clientInfo: { name: 'ostrel', version: 'dev' } });
  const env = { PATH: '/usr/bin', OPENAI_API_KEY: 'sk-not-for-apps', LANG: '() { :;}' };
  const whole = { command: process.execPath, args: [program], ...target };
  const wire = await McpStdioTransport.start(whole, { supervisor, env, incoming: client.incoming });
  client.attach(wire);
  return { client, wire, supervisor };
}

test('a program is opened, called and ended; it gets no key of the runtime', async () => {
  const { client, supervisor } = await startProgram({ args: [program, 'chatty'], env: { APP: '1' } });
  await client.open();
  expect(client.info).toMatchObject({ name: 'Fake program', protocolVersion: '2025-11-25' });
  const calls = [client.callTool('env', {}), client.callTool('echo', { a: 'ü\n' }), client.callTool('flood', {})];
  expect((await Promise.all(calls)).map(({ content: [first] }) => first)).toEqual(
    ['["APP","PATH"]', '{"a":"ü\\n"}', '"still here"'].map((text) => ({ type: 'text', text })),
  );
  const hanging = expect(client.callTool('hang', {})).rejects.toThrow('The connection to the app was closed.');
  await client.close();
  await hanging;
  expect(supervisor.leases()).toEqual([]);
});

test('a program that speaks without MCP gives a hint', async () => {
  const { wire } = await startProgram({ command: 'sh', args: ['-c', 'echo hello; cat >/dev/null'] });
  await vi.waitFor(() => expect(wire.hint()).toBe("The app's program wrote text that is not MCP."));
});

test('a program that closed its input is taken as stopped', async () => {
  const { client, wire } = await startProgram({ command: 'sh', args: ['-c', 'exec <&-; echo hello; exec sleep 9'] });
  await vi.waitFor(() => expect(wire.hint()).toBeDefined());
  await expect(client.open()).rejects.toThrow("The app's program stopped (it wrote text that is not MCP).");
});

test('a program that dies in mid-call says why, but no secret', async () => {
  const { client } = await startProgram({ env: { APP_PASS: 'swordfish' } });
  await client.open();
  await expect(client.callTool('die', {})).rejects.toMatchObject({
    message: "The app's program stopped: Error: API_KEY=[hidden] was denied",
    sent: true,
  });
  expect(client.isGone).toBe(true);
  await expect(client.callTool('echo', {})).rejects.toMatchObject({ sent: false });
});

test.each([
  [{ command: '/gone/tool', args: [] }, "The app's program was not found: tool."],
  [{ command: 'sh', args: ['-c', 'echo hello'] }, "The app's program stopped (it wrote text that is not MCP)."],
  [{ command: 'sh', args: ['-c', 'exec >&-; cat >/dev/null'] }, "The app's program stopped."],
])('%o does not open', async (target, message) => {
  const { client } = await startProgram(target);
  await expect(client.open()).rejects.toMatchObject({ message, sent: false });
});

test('a program that stays when its input ends is killed', async () => {
  const { client, supervisor } = await startProgram({ args: [program, 'stubborn'] });
  await client.open();
  await client.close();
  await vi.waitFor(() => expect(supervisor.leases()).toEqual([]));
});
