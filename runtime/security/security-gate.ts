import type { Capability } from './agent-need.ts';
import type { ApprovalChoice } from './approvals/approval-todo.ts';

export interface GateRequest {
  /** Empty for a call that names no agent. */
  agentId: string;
  capability: Capability;
  /** What the person is told the step does. */
  summary: string;
  /** Equal for two steps that one answer covers. */
  fingerprint: string;
  /** The file or folder the step reads or writes; a relative one is taken from the workspace. */
  path?: string;
  signal?: AbortSignal;
}

export type GateResult = { ok: true; note?: string } | { ok: false; text: string };

/** Asks the person about a step that the settings leave to them, and waits. The gate itself is not built yet. */
export interface SecurityGate {
  gate(request: GateRequest): Promise<GateResult>;
  /** A text as a model may read it. */
  redact(text: string): string;
  /** Settles a request and closes its to-do; `not_found` when it does not wait on this PC. */
  answer(requestId: string, choice: ApprovalChoice): void;
}
