import type { HandsArgs, HandsOp, HandsResults } from '../../../common/desktop/hands.ts';

export interface HelperCallOptions {
  signal?: AbortSignal;
  /** How long the input is planned to take; the helper gets that much more time. */
  inputMs?: number;
}

/**
 * Sees and operates this PC's screen. Failures are `OstrelError`s. Their details say `humanActive` when the person
 * touched the PC (with `wheel`, how far a scroll had come), and `covered` when another window lies over the target.
 */
export interface HelperClient {
  call<Op extends HandsOp>(op: Op, args: HandsArgs[Op], options?: HelperCallOptions): Promise<HandsResults[Op]>;
  /** It is up: a call doesn't have to start it. */
  running(): boolean;
  dispose(): Promise<void>;
}
