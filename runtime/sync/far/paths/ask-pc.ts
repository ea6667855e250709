import { OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import { isFileId } from '../../../../common/ids.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { type CallerScope, callingAgentId, isOwnWindowOrDevice } from '../../../../common/rpc.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { dayMs, secondMs } from '../../../../common/time/durations.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { checkNetHost } from '../../../media/opening/net-hosts.ts';
import { cleanFileName } from '../../../media/store/clean-file-name.ts';
import { storeUpload } from '../../../media/store/store-upload.ts';
import { callPc } from '../../../pane/shares/pane-calls.ts';
import type { Services } from '../../../services.ts';
import { ownersPathOp, type PathOp, type PathParams, type PathResult, pathAnswers, pathOps } from './path-ops.ts';

/** What one answer or request between PCs may hold. */
export const maxBetweenPcs = 7 * mebibyte;
/** An agent's call may wait for somebody's yes over there. */
const agentTimeoutMs = 150 * secondMs;

/** Who asks, for the gate of the other PC. */
interface AskedBy {
  person?: boolean;
  agentId?: string;
  agentName?: string;
}

interface Call {
  services: Services;
  scope: CallerScope;
  signal: AbortSignal;
}

/** On the PC that the call names, or on this one. Every method that opens a path goes through here. */
export async function pathHereOrThere<Op extends PathOp>(
  op: Op,
  { device, ...params }: PathParams<Op> & { device?: string },
  { services, scope, signal }: Call,
): Promise<PathResult<Op>> {
  const request = params as unknown as PathParams<Op>;
  if (device === undefined || services.pcs.isThisPc(device))
    return isOwnWindowOrDevice(scope) ? ownersPathOp(services, op, request) : pathOps[op](services, request);
  const path = asText(asObject(params).path);
  checkNetHost(services.kv, path);
  const store = (answer: unknown) => takeStored(services, device, path, asObject(answer));
  const read = op === 'store' ? store : pathAnswers[op];
  const asked = { ...params, op, by: askedBy(services, scope) };
  return askPc(services, device, asked, read as AnswerReader<PathResult<Op>>, signal);
}

function askedBy({ agents }: Services, scope: CallerScope): AskedBy {
  const agentId = callingAgentId(scope);
  if (agentId) return { agentId, agentName: agents.get(agentId)?.name };
  return isOwnWindowOrDevice(scope) ? { person: true } : {};
}

/** Nothing for an answer that says too little. */
type AnswerReader<Answer> = (answer: unknown) => Answer | undefined | Promise<Answer | undefined>;

async function askPc<Answer>(
  services: Services,
  deviceId: string,
  request: JsonObject & { op: PathOp; by: AskedBy },
  read: AnswerReader<Answer>,
  signal: AbortSignal,
): Promise<Answer> {
  const { pcs, devices } = services;
  const name = pcs.nameOf(deviceId) ?? 'That PC';
  const isOffline = () => pcs.linked().some(({ id }) => id === deviceId) && !devices.isOnline(deviceId);
  const offline = () =>
    new OstrelError('unavailable', `${name} is offline.`, { details: { deviceId, reachable: false } });
  if (isOffline()) throw offline();
  if (request.op === 'write' && Buffer.byteLength(JSON.stringify(request)) > maxBetweenPcs) {
    throwBadRequest(`This text is too large to save on ${name} (about 7 MB at most between PCs).`, { deviceId });
  }
  const options = { signal, ...(!request.by.person && { timeoutMs: agentTimeoutMs }) };
  const answer = await callPc(services, deviceId, 'files.path', request, options).catch((error) => {
    // It had fallen asleep, and nobody knew yet.
    throw isOffline() ? offline() : error;
  });
  const unreadable = `${name} sent an answer that this PC cannot read. Its Tamsel may be of another version.`;
  return (await read(answer)) ?? throwUnavailable(unreadable);
}

/**
 * From a PC of the person the file's record comes with it, so that this PC knows the file as all others do, and its bytes
 * once it is opened. From others the bytes come at once. An older PC names it as it first came there; the path tells better.
 */
async function takeStored(services: Services, deviceId: string, path: string, { ref, item, data }: JsonObject) {
  const { pcs, log, sync } = services;
  const file = asObject(ref);
  if (typeof data === 'string') {
    const bytes = Buffer.from(data, 'base64');
    return storeUpload(services, () => services.files.put(bytes, path), dayMs);
  }
  if (!isFileId(file.id)) throwUnavailable(`${pcs.nameOf(deviceId) ?? 'That PC'} did not send the file.`);
  await guardedAsync(log, 'stored file row not taken', async () => {
    const { k, id } = asObject(item);
    const peer = sync.records.peer(deviceId);
    if (peer && k === 'files' && id === file.id) await sync.records.apply({ units: [item] }, peer);
  });
  const stored = services.files.get(file.id) ?? pathAnswers.store(ref);
  return stored && { ...stored, name: cleanFileName(path) };
}
