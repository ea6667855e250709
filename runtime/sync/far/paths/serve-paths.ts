import { basename, isAbsolute, sep } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { absolutePath, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { regularFile } from '../../../../machine/files/regular-file.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { allowWritten } from '../../../security/writing-needs.ts';
import type { Services } from '../../../services.ts';
import { agentsText } from './agents-text.ts';
import { maxBetweenPcs } from './ask-pc.ts';
import { gateAgent, refuseColleaguesWrite } from './gate-paths.ts';
import { ownersPathOp, type PathOp, pathMethods, pathOps, readPathParams } from './path-ops.ts';

const maxBytesWithin = 5 * mebibyte;

/** "files.path": this PC decides who on the company's other PCs opens what on it. */
export async function servePath(services: Services, sent: unknown, pc: string, signal: AbortSignal): Promise<unknown> {
  const { op: asked, by, for: askedFor, ...given } = asObject(sent);
  if (!Object.hasOwn(pathMethods, asText(asked))) throwBadRequest('Unknown file request.');
  const op = asked as PathOp;
  const isOwn = services.pcs.isOwn(pc) && askedFor === undefined;
  const params = isOwn ? given : { ...given, path: sharedPath(services, op, given.path, { pc, askedFor }) };
  if (!isOwn && op === 'write') refuseColleaguesWrite(services, asText(params.path));
  if (!isOwn && op === 'store') return bytesOf(asText(params.path));
  const { person, agentId, agentName } = asObject(by);
  const isAgents = isOwn && person !== true;
  if (isAgents) {
    const agent = { agentId: asText(agentId), agentName: asText(agentName) };
    await gateAgent(services, { op, path: asText(params.path), text: asText(params.text), pc, ...agent, signal });
  }
  if (isAgents && op === 'write') params.text = agentsText(services, asText(params.path), asText(params.text));
  const run = <Op extends PathOp>(one: Op) =>
    isOwn && !isAgents
      ? ownersPathOp(services, one, readPathParams(one, params))
      : pathOps[one](services, readPathParams(one, params));
  const answer = await run(op);
  // The gate has asked about all that the text sets up. What the person writes from there waits for a yes on this PC.
  if (isAgents && op === 'write') allowWritten(services, asText(params.path), asText(params.text));
  if (op === 'store') return storedWithRow(services, answer as StoredFile);
  return forLink(op, answer, isOwn);
}

/** Neither the path nor what it really leads to may lie outside what was shared with the person over there. */
function sharedPath(
  { paneShares }: Services,
  op: PathOp,
  path: unknown,
  { pc, askedFor }: { pc: string; askedFor: unknown },
): string {
  if (op === 'root' || typeof path !== 'string' || !isAbsolute(path)) {
    throw new OstrelError('forbidden', 'That is not shared with you.');
  }
  const normal = absolutePath(path, sep);
  for (const place of new Set([normal, resolveRealPath(normal)]))
    paneShares.requireShared(pc, `path:${place}`, askedFor);
  return normal;
}

async function storedWithRow({ sync, log }: Services, ref: StoredFile): Promise<JsonObject> {
  const item = await guardedAsync(log, 'stored file row not sent', () => sync.records.unitOf('files', ref.id));
  return { ref, ...(item && { item }) };
}

/** Only the person's own PCs fetch stored files from here, so to others the bytes go at once. */
async function bytesOf(path: string): Promise<JsonObject> {
  const file = await regularFile(path);
  const name = basename(path);
  if (!file) throw new OstrelError('not_found', `${name} is no file that can be shown.`);
  if (file.size > maxBytesWithin) {
    throw new OstrelError('conflict', `${name} is too large to come to another person's PC (5 MB at most).`);
  }
  return { ref: { name }, data: await readFile(path, 'base64') };
}

/** Others hear of no names beside what was shared with them. */
function forLink(op: PathOp, answer: unknown, isOwn: boolean): unknown {
  if (!isPlainObject(answer)) return answer;
  const { near, ...known } = answer;
  const told = isOwn && near !== undefined ? { ...known, near } : known;
  if (op !== 'read' || Buffer.byteLength(JSON.stringify(told)) <= maxBetweenPcs) return told;
  const { text: _, ...large } = told;
  return { ...large, state: 'large' };
}
