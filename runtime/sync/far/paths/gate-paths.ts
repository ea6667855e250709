import { parse, relative, sep } from 'node:path';
import { OstrelError } from '../../../../common/errors.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { cleanDeviceName } from '../../../devices/mesh/device-info.ts';
import { refuseOtherPcs } from '../../../devices/tools/gate-other-pc.ts';
import { colleagueRights, placesFor } from '../../../security/gate/colleague-rights.ts';
import { isObeyedFile } from '../../../security/gate/obeyed-files.ts';
import { securityVerdict } from '../../../security/security-verdict.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import { writingNeeds } from '../../../security/writing-needs.ts';
import type { Services } from '../../../services.ts';
import { givenText } from '../../../tools/given-text.ts';
import type { Need } from '../../../tools/tool-definition.ts';
import type { PathOp } from './path-ops.ts';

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

/** What an agent of another PC opens here passes this PC's gate, in one question. */
export async function gateAgent(services: Services, step: AgentStep): Promise<void> {
  const { op, path, text, pc, agentId, signal } = step;
  const { pcs, security } = services;
  const pcName = cleanDeviceName(pcs.store.get(pc)?.name) || 'a linked PC';
  const capability = op === 'write' ? 'write' : 'read';
  if (!agentId) {
    const here = cleanDeviceName(pcs.self()?.name) || 'this PC';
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
export function refuseColleaguesWrite(services: Pick<Services, 'security' | 'paths' | 'outside'>, path: string): void {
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
