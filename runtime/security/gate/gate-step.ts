import { OstrelError } from '../../../common/errors.ts';
import type { SecurityGate } from '../security-gate.ts';
import { stepFingerprint } from '../step-fingerprint.ts';
import type { GateRequest, GateResult } from './gate-request.ts';
import { blockedLead } from './gate-texts.ts';
import { permissionRules } from './permission-rules.ts';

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
    const lost = await gate.filesLost(step, named);
    // What a command writes over may be its own from the last time; what it removes makes it another step.
    const removed = step.capability === 'commands' && lost?.filter((one) => one.isRemoved).map(({ state }) => state);
    const fingerprint = removed && removed.length > 0 ? stepFingerprint(step.fingerprint, removed) : step.fingerprint;
    const names = lost && { lost: lost.map(({ state }) => state) };
    const needs = gate.needsOf(step).flatMap((need) => {
      const whole = { ...need, ...facts, fingerprint, names };
      return need.capability === step.capability && named.length > 0
        ? named.map((path) => ({ ...whole, path }))
        : whole;
    });
    const result = await gate.gateAll(needs);
    if (!result.ok) return result;
    if (lost && result.yes.named)
      result.yes.require({ lost: (await gate.filesLost(step, named))?.map(({ state }) => state) });
    if (!(await gate.mayStep(step.runId))) return { ok: false, text: movedText };
    const news = gate.newsBefore(step.runId);
    if (news) return { ok: false, text: `${blockedLead} What I work on has changed: ${news}` };
    const isWriting = permissionRules[step.capability].files;
    const masked = isWriting && step.given && gate.maskedStepRefusal({ text: step.given, cwd: step.cwd, paths: named });
    return masked ? { ok: false, text: masked } : result;
  } catch (error) {
    const isChanged = error instanceof OstrelError && error.code === 'conflict';
    return { ok: false, text: isChanged ? error.message : uncheckedStepText };
  }
}
