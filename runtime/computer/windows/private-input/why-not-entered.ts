import { OstrelError } from '../../../../common/errors.ts';

interface NotEntered {
  why: string;
  /** Something may have been pressed by then. */
  pressed: boolean;
}

/** A failure of a replay, in words for the agent. */
export function whyNotEntered(error: unknown, signal: AbortSignal): NotEntered {
  if (signal.aborted) return { why: 'The task was stopped.', pressed: true };
  const { code, details = {} } = error instanceof OstrelError ? error : { code: 'internal' };
  switch (code) {
    case 'conflict':
      if (details.humanActive) {
        return {
          why: 'The person moved the mouse or held a button, so the pointer stopped before pressing.',
          pressed: false,
        };
      }
      if (details.covered) {
        return {
          why: 'Another window (a popup or a notification) lay over the recorded window where a press would land.',
          pressed: false,
        };
      }
      return { why: 'The person moved the mouse during a press, so it was let go early.', pressed: true };
    case 'forbidden':
      return { why: 'A press would have reached a window that is closed to computer use here.', pressed: false };
    case 'bad_request':
      return { why: 'A point of the recording lies outside the screen now.', pressed: false };
    case 'timeout':
      return { why: 'The computer did not finish the step in time.', pressed: true };
    default:
      return { why: 'The computer refused the step.', pressed: true };
  }
}
