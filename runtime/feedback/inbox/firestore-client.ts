import { OstrelError } from '../../../common/errors.ts';
import { isReportId } from '../../../common/feedback/feedback-report.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { cloudRequest } from '../sending/cloud-request.ts';
import { type ServiceAccount, serviceAccountAssertion } from './service-account.ts';

const usualTokenSeconds = 300;

interface Letter {
  id: string;
  created?: number;
}

interface ClientOptions {
  account: ServiceAccount;
  /** Where the project's documents lie. */
  documents: string;
  tokenUrl: string;
  clock: Clock;
}

/** The maker's side of the store. It lists, reads and deletes letters, and never opens one. */
export class FirestoreClient {
  #token?: { value: string; until: number };

  constructor(private readonly options: ClientOptions) {}

  /** One page of letters, and the token of the next page. */
  async page(token?: string): Promise<{ letters: Letter[]; next?: string }> {
    const query = `pageSize=50&mask.fieldPaths=v${token ? `&pageToken=${encodeURIComponent(token)}` : ''}`;
    const { documents, nextPageToken } = await this.#read(`?${query}`, mebibyte).then(present);
    const letters = asObjects(documents).flatMap(({ name, createTime }) => {
      const id = asText(name).split('/').at(-1);
      return id ? { id, created: asNumber(Date.parse(asText(createTime))) } : [];
    });
    return { letters, next: asText(nextPageToken) || undefined };
  }

  /** Nothing for a letter that is gone, or is no sealed report of ours. */
  async sealed(id: string): Promise<Buffer | undefined> {
    const document = isReportId(id) ? await this.#read(`/${id}`, 2 * mebibyte) : undefined;
    const { v, sealed } = asObject(document?.fields);
    const { bytesValue } = asObject(sealed);
    const isReport = String(asObject(v).integerValue) === '1' && typeof bytesValue === 'string';
    return isReport ? Buffer.from(bytesValue, 'base64') : undefined;
  }

  /** An id that would name something else than one letter is passed over. */
  async remove(id: string): Promise<void> {
    if (!id || id.length > 1500 || id.includes('/') || id === '.' || id === '..') return;
    const { status } = await this.#call('DELETE', `/${encodeURIComponent(id)}`);
    if (![200, 204, 404].includes(status)) throw storeUnreachable();
  }

  /** Nothing for what the store does not have. */
  async #read(path: string, maxBytes: number): Promise<JsonObject | undefined> {
    const { status, body } = await this.#call('GET', path, maxBytes);
    if (status === 404) return undefined;
    if (status !== 200) throw storeUnreachable();
    return asObject(tryParseJson(body.toString()));
  }

  async #call(method: 'GET' | 'DELETE', path: string, maxBytes?: number): Promise<{ status: number; body: Buffer }> {
    const headers = { authorization: `Bearer ${await this.#bearer()}` };
    const address = `${this.options.documents}/feedback${path}`;
    const answer = await cloudRequest(address, { method, headers, maxBytes }).catch(() => {
      throw storeUnreachable();
    });
    if ([401, 403].includes(answer.status)) throw storeRefused();
    return answer;
  }

  async #bearer(): Promise<string> {
    const { account, tokenUrl, clock } = this.options;
    if (this.#token && this.#token.until > clock.now()) return this.#token.value;
    const form = {
      grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer',
      assertion: serviceAccountAssertion(account, clock.now(), tokenUrl),
    };
    const { status, body } = await cloudRequest(tokenUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(form).toString(),
      maxBytes: 16 * 1024,
    }).catch(() => {
      throw storeUnreachable();
    });
    if ([400, 401, 403].includes(status)) throw storeRefused();
    const answer = asObject(tryParseJson(body.toString()));
    const value = asText(answer.access_token);
    if (status !== 200 || !value) throw storeUnreachable();
    const given = asNumber(answer.expires_in) ?? 0;
    const lifeMs = (given > 0 ? given : usualTokenSeconds) * secondMs;
    this.#token = { value, until: clock.now() + Math.max(0, lifeMs - minuteMs) };
    return value;
  }
}

function present(answer: JsonObject | undefined): JsonObject {
  if (!answer) throw storeUnreachable();
  return answer;
}

function storeUnreachable(): OstrelError {
  return new OstrelError('unavailable', 'The feedback mailbox could not be reached. Try again later.');
}

function storeRefused(): OstrelError {
  return new OstrelError(
    'forbidden',
    'Google refused the feedback service account. Run ot feedback setup with a current key file.',
  );
}
