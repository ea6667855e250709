import { basename, isAbsolute, parse, relative, sep } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { absolutePath, realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { regularFile } from '../../../../machine/files/regular-file.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { cleanDeviceName } from '../../../devices/mesh/device-info.ts';
import { refuseOtherPcs } from '../../../devices/tools/gate-other-pc.ts';
import { colleagueRights, placesFor } from '../../../security/gate/colleague-rights.ts';
import { isObeyedFile } from '../../../security/gate/obeyed-files.ts';
import { securityVerdict } from '../../../security/security-verdict.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import { allowWritten, writingNeeds } from '../../../security/writing-needs.ts';
import type { Services } from '../../../services.ts';
import { givenText } from '../../../tools/given-text.ts';
import type { Need } from '../../../tools/tool-definition.ts';
import { agentsText } from './agents-text.ts';
import { maxBetweenPcs } from './ask-pc.ts';
import { ownersPathOp, type PathOp, pathMethods, pathOps, readPathParams } from './path-ops.ts';

const maxBytesWithin = 5 * mebibyte;

/** "files.path": this PC decides who on the company's other PCs opens what on it. */
export async function servePath(services: Services, sent: unknown, pc: string, signal: AbortSignal): Promise<unknown> {
  const { op: asked, by, for: askedFor, ...given } = asObject(sent);
  if (!Object.hasOwn(pathMethods, asText(asked))) throwBadRequest('Unknown file request.');
  const op = asked as PathOp;
  const isOwn = services.pcs.isOwnPc(pc) && askedFor === undefined;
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

/** What an agent of another PC opens here passes this PC's gate, in one question. */
async function gateAgent(services: Services, step: AgentStep): Promise<void> {
  const { op, path, text, pc, agentId, signal } = step;
  const { pcs, security } = services;
  const pcName = cleanDeviceName(pcs.nameOf(pc)) || 'a linked PC';
  const capability = op === 'write' ? 'write' : 'read';
  if (!agentId) {
    const here = cleanDeviceName(pcs.nameOf()) || 'this PC';
    const why = `the call from ${pcName} names no agent (a script): there is nobody the app could ask`;
    const reason = `${permissionLabels[capability]} is closed on ${here} for this file, and ${why}. The person opens the file in Tamsel.`;
    throw new OstrelError('forbidden', reason);
  }
  refuseOtherPcs(services);
  const isRoot = op === 'root';
  const needs: Need[] = [
    { capability: 'otherPcs' },
    ...(isRoot ? [] : [{ capability, path } as const]),
    ...(op === 'write' ? writingNeeds(services, path, text) : []),
  ];
  const args = { path: path || null, ...(op === 'write' && { text }) };
  const fingerprint = stepFingerprint(`files.path.${op}`, args);
  const agentName = firstChars(step.agentName, 60);
  const asked = {
    // An agent over there has no rights of one here that happens to have the same id.
    agentId: `${pc}:${agentId}`,
    agentName: agentName ? `${agentName} (${pcName})` : `Agent from ${pcName}`,
    runId: undefined,
    summary: isRoot
      ? `Look at its folders (from ${pcName})`
      : `${op === 'write' ? 'Change' : 'Read'} ${path} (from ${pcName})`,
    ...(op === 'write' && { given: givenText(args) }),
    signal,
  };
  const answer = await security.gateAll(
    needs.map((need) => ({ ...asked, ...need, fingerprint: `${fingerprint}:${need.capability}` })),
  );
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}

/** Who was shown a file may save it where the settings open writing, never what agents obey or what runs by itself. */
function refuseColleaguesWrite(services: Pick<Services, 'security' | 'paths' | 'outside'>, path: string): void {
  const { security, paths } = services;
  const step = { agentId: '', capability: 'write', path } as const;
  const theirs = securityVerdict({ ...colleagueRights, write: 'all' }, placesFor([], paths), step);
  const isOpen = theirs.verdict === 'open' && !isObeyed(services, path);
  if (isOpen && security.check({ ...step, runId: undefined }) === 'open') return;
  throw new OstrelError('forbidden', 'This file is shared with you to read.');
}

/** What lies hidden in a folder is seldom meant for people. The company's own folders may lie in a hidden one. */
function isObeyed({ paths, outside }: Pick<Services, 'paths' | 'outside'>, path: string): boolean {
  const real = resolveRealPath(path);
  const folders = [paths.workspace, outside.home].map((folder) => resolveRealPath(folder));
  const from = folders.find((folder) => realPathWithin(folder, real)) ?? parse(real).root;
  const names = relative(from, real).split(sep);
  return names.some((name) => name.startsWith('.')) || isObeyedFile(names.join('/'));
}

interface AgentStep {
  op: PathOp;
  path: string;
  text: string;
  /** The PC that the agent works on. */
  pc: string;
  /** Empty for a script. */
  agentId: string;
  agentName: string;
  signal: AbortSignal;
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
