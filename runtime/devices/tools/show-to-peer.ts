import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import type { ScreenPicture } from '../../../common/records/computer-state.ts';
import type { Services } from '../../services.ts';
import { gateOtherPc } from './gate-other-pc.ts';

const lastDisplay = 16;

/** The person looks from another PC of theirs. Somebody else's company asks whose PC this is. */
export async function showToPeer(
  services: Services,
  params: unknown,
  caller: string,
  signal: AbortSignal,
): Promise<ScreenPicture> {
  const { pcs, computer } = services;
  const self = pcs.self();
  if (self?.commOnly) throw new OstrelError('forbidden', `${pcs.nameOf()} is communication only: it shows no screen.`);
  if (!pcs.isOwnPc(caller)) {
    const step = { name: 'computer.preview', args: {} };
    const asked = { agentId: `${caller}:`, summary: "Look at this PC's screen", step, signal };
    await gateOtherPc(services, asked, pcs.nameOf(caller) ?? 'linked PC');
  }
  const { display } = asObject(params);
  const isDisplay = Number.isInteger(display) && Number(display) >= 0 && Number(display) <= lastDisplay;
  return computer.preview({ display: isDisplay ? Number(display) : undefined });
}
