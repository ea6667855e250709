import type { Agent } from '../../../../common/records/agent.ts';
import { isMeaningfulText } from '../../../../common/text/meaningful-text.ts';

export interface BeforeTurnInput {
  agent: Agent;
  thread: string;
  conversationId?: string;
  taskId?: string;
  mode?: string;
  /** The unread words of people. */
  said: string;
  /** The unread words of other agents. */
  woke: string;
  taskText?: string;
  /** An unread line holds an image. */
  vision?: boolean;
  /** The live call that the person's newest line belongs to. */
  callId?: string;
  signal?: AbortSignal;
}

export interface WakeText {
  said: string;
  from: 'person' | 'colleague' | 'task';
}

/** Nothing for small talk, which the companion does not look at. */
export function wakeText({ said, woke, taskText = '' }: BeforeTurnInput): WakeText | undefined {
  if (said) return isMeaningfulText(said) ? { said, from: 'person' } : undefined;
  if (isMeaningfulText(woke)) return { said: woke, from: 'colleague' };
  return isMeaningfulText(taskText) ? { said: taskText, from: 'task' } : undefined;
}
