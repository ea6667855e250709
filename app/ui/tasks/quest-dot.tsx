import { questColor } from './task-rules.ts';
import './quest-dot.css';

/** In the colour of the quest, unless `style` has another. */
export function QuestDot({
  questId,
  style = questColor(questId),
}: {
  questId?: string;
  style?: { '--color': string };
}) {
  return <i class="quest-dot" style={style} />;
}
