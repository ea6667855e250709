import { get } from 'node:http';
import { stripVTControlCharacters } from 'node:util';
import { dropUndefined } from '../../../../common/columns.ts';
import { isPlainObject, trimmed, tryParseJson } from '../../../../common/json.ts';
import { type CliProvider, cliProviders, codingAgents } from '../../../../common/models/coding-agents.ts';
import { type AccountProvider, keyVariables } from '../../../../common/models/providers.ts';
import type { DetectedCli, DetectedServer, DetectionReport } from '../../../../common/records/detection-report.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { isSizedModel } from '../../../engines/api/compatible/sized-models.ts';
import { cliEnv } from '../../../engines/cli/cli-env.ts';
import { type CliExecutable, type RunCliOptions, runCli } from '../../../engines/cli/run-cli.ts';
import type { Addresses } from '../../../outside/addresses.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import type { AccountsService } from '../accounts-service.ts';
import { type LoginStatus, readClaudeLoginStatus, readCodexLoginStatus } from './login-status.ts';

const probeLimitMs = 400;
const maxBodyBytes = mebibyte;
const maxModels = 200;
const maxNameLength = 200;

export type Scan = Omit<DetectionReport, 'found'>;

/** A probe that fails reports less; the scan as a whole does not fail. */
export async function scanThisPc(accounts: AccountsService): Promise<Scan> {
  const { outside, clock } = accounts.services;
  const [clis, localServers, tailscale] = await Promise.all([
    Promise.all(cliProviders.map((provider) => detectCli(accounts, provider).catch(() => ({ provider })))),
    detectLocalServers(outside.addresses),
    detectTailscale(accounts).catch(() => ({ running: false })),
  ]);
  const envKeys = keyVariables.filter((name) => outside.env[name]?.trim());
  return dropUndefined({ clis, localServers, tailscale, envKeys, checkedAt: clock.now() });
}

async function detectCli(accounts: AccountsService, provider: CliProvider): Promise<DetectedCli> {
  const program = await accounts.services.finder.find(codingAgents[provider].program);
  if (!program) return { provider };
  const readStatus = loginStatus[codingAgents[provider].engine];
  const status = await readStatus(accounts, provider, program).catch(() => ({}));
  if (status === 'timed-out') return { provider, path: program.path };
  // A program that cannot be started now is installed all the same: the page would install it again.
  const { code, stdout, stderr } = await run(accounts, program, ['--version'], { owner: `detect:${provider}` }).catch(
    () => ({ code: null, stdout: '', stderr: '' }),
  );
  const version =
    code === 0 ? /\d+\.\d+[\w.+-]*/.exec(stripVTControlCharacters(`${stdout}\n${stderr}`))?.[0] : undefined;
  return dropUndefined({ provider, path: program.path, version, ...status });
}

/** By the engine of the coding agent, whether the PC's own login is signed in. */
const loginStatus: Record<
  (typeof codingAgents)[CliProvider]['engine'],
  (accounts: AccountsService, provider: CliProvider, program: CliExecutable) => Promise<LoginStatus | 'timed-out'>
> = {
  async codex(accounts, provider, program) {
    const result = await run(accounts, program, ['login', 'status'], { owner: `detect:${provider}-status` });
    return result.timedOut ? 'timed-out' : readCodexLoginStatus(result);
  },
  async claude(accounts, provider, program) {
    // Killed while it renews its token, Claude Code would lose the login.
    const options = { owner: `detect:${provider}-status`, graceMs: 90 * secondMs };
    const result = await run(accounts, program, ['auth', 'status', '--json'], options);
    return result.timedOut ? 'timed-out' : readClaudeLoginStatus(result);
  },
  async acp(accounts, provider) {
    return { loggedIn: await accounts.signIns.acp.probe(provider) };
  },
};

async function detectTailscale(accounts: AccountsService): Promise<Scan['tailscale']> {
  const program = await accounts.services.finder.find('tailscale');
  if (!program) return undefined;
  const options = { owner: 'detect:tailscale', timeoutMs: 5 * secondMs, maxBytes: 512 * 1024 };
  const status = tryParseJson((await run(accounts, program, ['status', '--json'], options)).stdout);
  if (!isPlainObject(status)) return { running: false };
  const dnsName = isPlainObject(status.Self) ? trimmed(status.Self.DNSName).replace(/\.$/, '') : '';
  return dropUndefined({ running: status.BackendState === 'Running', dnsName: dnsName || undefined });
}

/** No program is started once the runtime stops: nobody would end it. */
async function run(accounts: AccountsService, program: CliExecutable, args: string[], options: RunCliOptions) {
  const { supervisor, outside, paths } = accounts.services;
  if (accounts.disposed) throw new Error('The app is stopping: no new process.');
  const defaults = { env: cliEnv(outside.env), cwd: engineCwdDir(paths), timeoutMs: 30 * secondMs };
  return runCli(supervisor, program, args, { ...defaults, ...options });
}

/** The model servers that answer on their usual ports of this PC. */
async function detectLocalServers(addresses: Addresses): Promise<DetectedServer[]> {
  const answers = await Promise.all([
    ollama(addresses.ollama),
    openAiServer('lmstudio', addresses.lmstudio),
    llamaCpp(addresses.llamacppApp),
    llamaCpp(addresses.llamacpp),
    openAiServer('vllm', addresses.vllm),
  ]);
  const servers = answers.filter((server) => server !== undefined);
  return servers.filter((server) => servers.find(({ baseUrl }) => baseUrl === server.baseUrl) === server);
}

async function ollama(origin: string): Promise<DetectedServer | undefined> {
  if (!(await getJson(`${origin}/api/version`))) return undefined;
  const models = names(await getJson(`${origin}/api/tags`), 'models', 'name');
  return { provider: 'ollama', baseUrl: `${origin}/v1`, models: models.filter((id) => !isSizedModel(id)) };
}

async function llamaCpp(origin: string): Promise<DetectedServer | undefined> {
  if (!(await getJson(`${origin}/health`))) return undefined;
  return (await openAiServer('llamacpp', origin)) ?? { provider: 'llamacpp', baseUrl: `${origin}/v1`, models: [] };
}

async function openAiServer(provider: AccountProvider, origin: string): Promise<DetectedServer | undefined> {
  const answer = await getJson(`${origin}/v1/models`);
  return answer && { provider, baseUrl: `${origin}/v1`, models: names(answer, 'data', 'id') };
}

function names(answer: { json: unknown } | undefined, listKey: string, nameKey: string): string[] {
  const list = isPlainObject(answer?.json) ? answer.json[listKey] : undefined;
  return (Array.isArray(list) ? list : [])
    .map((entry) => (isPlainObject(entry) ? entry[nameKey] : undefined))
    .filter((name): name is string => typeof name === 'string' && name.length <= maxNameLength)
    .slice(0, maxModels);
}

/** Nothing when the server does not answer; a body that is no JSON still counts as an answer. */
async function getJson(url: string): Promise<{ json: unknown } | undefined> {
  const body = await boundedGet(url).catch(() => undefined);
  return body === undefined ? undefined : { json: tryParseJson(body) };
}

/** Not `fetch`: this runs at every start, and loading that would cost the start time and memory. */
function boundedGet(url: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = {
      headers: { accept: 'application/json' },
      agent: false,
      signal: AbortSignal.timeout(probeLimitMs),
    };
    const request = get(url, options, (response) => {
      const { statusCode = 0 } = response;
      const chunks: Buffer[] = [];
      let bytes = 0;
      const refuse = (why: string) => {
        reject(new Error(why));
        request.destroy();
      };
      if (statusCode < 200 || statusCode > 299) refuse(`HTTP ${statusCode}`);
      response.on('data', (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes > maxBodyBytes) refuse('The answer is too large.');
        else chunks.push(chunk);
      });
      response.on('error', reject).on('end', () => resolve(Buffer.concat(chunks).toString()));
    });
    request.on('error', reject);
  });
}
