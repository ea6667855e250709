import type { Services } from '../../services.ts';
import type { Approvals, WaitOutcome } from '../approvals/approvals.ts';
import type { GateRequest } from './gate-request.ts';
import { allowedNote, declinedText, earlierOnceNote, notAnsweredText, spentText } from './gate-texts.ts';
import { gateNames } from './names.ts';
import { openRequest } from './open-request.ts';

/** Asks, unless an earlier "Allow once" is left for this step. `text` tells the agent how it ended. */
export async function waitForPerson(
  services: Services,
  approvals: Approvals,
  asked: GateRequest,
  { bySecure, waitMs }: { bySecure: boolean; waitMs: number },
): Promise<{ outcome: WaitOutcome; text: string }> {
  const names = gateNames(services);
  if (approvals.take(asked.agentId, asked.fingerprint)) return { outcome: 'once', text: earlierOnceNote(names) };
  const request = openRequest(services, approvals, asked, bySecure);
  const outcome = await approvals.wait(request.id, waitMs, asked.signal);
  switch (outcome) {
    case 'decline':
      return { outcome, text: declinedText(names, request) };
    case 'waiting':
      return { outcome, text: notAnsweredText(names, request, bySecure) };
    case 'spent':
      return { outcome, text: spentText(names, request) };
    default:
      return { outcome, text: allowedNote(names, request, outcome) };
  }
}
