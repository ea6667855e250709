import { OstrelError } from '../../../common/errors.ts';
import { otherPcsPermission } from '../../../common/security/effective-security.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import { cleanDeviceName } from '../mesh/device-info.ts';

interface Asked {
  agentId: string;
  agentName?: string;
  /** What it wants to do here. */
  summary: string;
  /** What the person reads before they answer. */
  given?: string;
  step: { name: string; args: object };
  signal?: AbortSignal;
}

/** Whether agents of other PCs may work on this one is its person's to say. */
export async function gateOtherPc(
  services: Services,
  { agentId, agentName, summary, given, step, signal }: Asked,
  pcName: string,
): Promise<void> {
  refuseOtherPcs(services);
  const answer = await services.security.gate({
    capability: 'otherPcs',
    runId: undefined,
    agentId,
    agentName,
    given,
    signal,
    summary: `From ${pcName}: ${summary}`,
    fingerprint: stepFingerprint(step.name, step.args),
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}

/** Where the person takes no such calls at all, nobody is asked. */
export function refuseOtherPcs({ security, pcs }: Pick<Services, 'security' | 'pcs'>): void {
  if (otherPcsPermission(security.current()) !== 'no') return;
  const own = cleanDeviceName(pcs.nameOf()) || 'This PC';
  const text = `${own} takes no calls from agents on other PCs (Settings › Security there).`;
  throw new OstrelError('forbidden', text);
}
