import type { ChatSettings, ReplyMode } from '../records/conversation.ts';

export function replyModeOf(settings: ChatSettings, agentId: string): ReplyMode {
  const stored = settings.replyModes?.[agentId];
  if (stored === 'events' || stored === 'mentions') return 'mentions';
  return stored === 'all' ? 'all' : 'auto';
}

/** For a line that names no one: who always answers it, and who may be picked to. */
export function replyModeSplit(settings: ChatSettings, agentIds: readonly string[]) {
  const inMode = (mode: ReplyMode) => agentIds.filter((id) => replyModeOf(settings, id) === mode);
  return { always: inMode('all'), pickable: inMode('auto') };
}
