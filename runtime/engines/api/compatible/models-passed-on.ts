import { asObject, asObjects, type JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readModelJson } from '../../../models/http/read-body.ts';
import { modelErrorData } from '../../contract/engine-errors.ts';
import { type ApiConnection, getFromProvider } from '../api-connection.ts';

/** Where an Ollama server answers beside its chat completions. */
export function ollamaRoot({ baseUrl }: Pick<ApiConnection, 'baseUrl'>): string {
  return baseUrl.replace(/\/v1$/, '');
}

/** What Ollama's answers say of a model that runs in its cloud. */
export function isPassedOn({ remote_host, remote_model }: JsonObject): boolean {
  return [remote_host, remote_model].some((value) => typeof value === 'string' && value !== '');
}

const busy = new Set([429, 503, 529]);

/** Whether a model runs elsewhere though an Ollama server lists it as its own. */
export async function modelsPassedOn(connection: ApiConnection): Promise<(model: string) => boolean> {
  let status: number | undefined;
  const fetch: ApiConnection['fetch'] = async (...request) => {
    const response = await connection.fetch(...request);
    ({ status } = response);
    return response;
  };
  try {
    const answer = await getFromProvider({ ...connection, fetch, baseUrl: ollamaRoot(connection) }, '/api/tags');
    const { models } = asObject(await readModelJson(answer, mebibyte));
    const names = new Set(asObjects(models).flatMap((one) => (isPassedOn(one) ? [one.name, one.model] : [])));
    return (model) => names.has(model);
  } catch (thrown) {
    // Nobody may take a model for one nearby only because the server was busy.
    const wasLost = status === 200 && modelErrorData(thrown)?.code === 'unavailable';
    if (status === undefined || busy.has(status) || wasLost) throw thrown;
    // A server that only speaks like Ollama: such models are named for it.
    return (model) => /[:-]cloud$/.test(model);
  }
}
