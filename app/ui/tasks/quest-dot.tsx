import { questColor } from './task-rules.ts';
import './quest-dot.css';

export function QuestDot({ questId }: { questId?: string }) {
  return <i class="quest-dot" style={questColor(questId)} />;
}
