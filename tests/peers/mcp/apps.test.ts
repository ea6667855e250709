import { execFile } from 'node:child_process';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { McpClient } from '../../../runtime/connectors/mcp/client/mcp-client.ts';
import { McpStdioTransport } from '../../../runtime/connectors/mcp/stdio/stdio-transport.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { installed } from '../installed.ts';

const fileOf = (path: string) => fileURLToPath(new URL(path, import.meta.url));

// The suite's other scenarios want what this client leaves out: sampling, elicitation, and sign-ins without a person.
test.each([
  'initialize',
  'tools_call',
  'auth/metadata-default',
  'auth/metadata-var1',
  'auth/scope-from-www-authenticate',
  'auth/scope-from-scopes-supported',
  'auth/scope-omitted-when-undefined',
  'auth/scope-step-up',
  'auth/scope-retry-limit',
  'auth/token-endpoint-auth-basic',
  'auth/token-endpoint-auth-post',
  'auth/token-endpoint-auth-none',
  'auth/resource-mismatch',
  'auth/2025-03-26-oauth-metadata-backcompat',
])('the protocol’s conformance suite passes %s', async (scenario) => {
  const suite = installed('@modelcontextprotocol/conformance/dist/index.js');
  const client = [fileOf('../../../node_modules/.bin/tsx'), fileOf('connect-and-call.ts')].join(' ');
  const home = tempFolder();
  const { stderr } = await promisify(execFile)(
    process.execPath,
    [suite, 'client', '--command', client, '--scenario', scenario, '--timeout', '120000'],
    { cwd: home, env: { HOME: home, PATH: `${dirname(process.execPath)}:/usr/bin:/bin` } },
  ).catch((failure) => failure);
  expect(stderr).toContain('OVERALL: PASSED');
});

test('the protocol’s example server works as a program', async () => {
  const supervisor = new ProcessSupervisor();
  onTestFinished(() => supervisor.killAll());
  const client = new McpClient({ clientInfo: { name: 'ostrel', version: 'dev' } });
  const target = {
    command: process.execPath,
    args: [installed('@modelcontextprotocol/server-everything/dist/index.js'), 'stdio'],
  };
  client.attach(await McpStdioTransport.start(target, { supervisor, env: {}, incoming: client.incoming }));
  await client.open();
  expect((await client.listTools()).map(({ name }) => name)).toContain('get-tiny-image');
  const [slow, image] = await Promise.all([
    client.callTool('trigger-long-running-operation', { duration: 1, steps: 3 }),
    client.callTool('get-tiny-image', {}),
  ]);
  expect(slow.content[0]).toMatchObject({ text: expect.stringContaining('completed') });
  expect(image.content).toContainEqual(expect.objectContaining({ type: 'image', mimeType: 'image/png' }));
  await client.close();
  expect(supervisor.leases()).toEqual([]);
});
