import { get } from 'node:http';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { AccountProvider } from '../../../../common/models/providers.ts';
import type { DetectedServer } from '../../../../common/records/detection-report.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { isSizedModel } from '../../../engines/api/compatible/sized-models.ts';
import type { Addresses } from '../../../outside/addresses.ts';

const probeLimitMs = 400;
const maxBodyBytes = mebibyte;
const maxModels = 200;
const maxNameLength = 200;

/** The model servers that answer on their usual ports of this PC. */
export async function detectLocalServers(addresses: Addresses): Promise<DetectedServer[]> {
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
