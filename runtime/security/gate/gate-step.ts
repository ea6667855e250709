import type { SecurityGate } from '../security-gate.ts';
import type { GateRequest, GateResult } from './gate-request.ts';
import { blockedLead } from './gate-texts.ts';

export const uncheckedStepText = `${blockedLead} The app could not check this step, so it did not run.`;

const movedText = `${blockedLead} What I work on goes on elsewhere, or anew.`;

/** How an engine asks about a step of its own tools, which may touch several paths. It never throws. */
export async function gateStep(
  gate: SecurityGate,
  { paths = [], ...step }: Omit<GateRequest, 'path'> & { paths?: string[] },
): Promise<GateResult> {
  const named = paths.filter(Boolean);
  try {
    const facts = step.capability === 'commands' && step.given && gate.commandFacts(step);
    const whole = { ...gate.withAddress(step), ...facts };
    const result = await gate.gateAll(named.length > 0 ? named.map((path) => ({ ...whole, path })) : [whole]);
    if (!result.ok) return result;
    if (!(await gate.mayStep(step.runId))) return { ok: false, text: movedText };
    const news = gate.newsBefore(step.runId);
    if (news) return { ok: false, text: `${blockedLead} What I work on has changed: ${news}` };
    const isWriting = step.capability === 'commands' || step.capability === 'write';
    const masked = isWriting && step.given && gate.maskedStepRefusal({ text: step.given, cwd: step.cwd, paths: named });
    return masked ? { ok: false, text: masked } : result;
  } catch {
    return { ok: false, text: uncheckedStepText };
  }
}
