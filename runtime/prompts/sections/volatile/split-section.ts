import type { SplitGroupView, SplitPartView } from '../../../../common/records/split.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { asLines, joined } from '../../../../common/text/wording.ts';

/** The part that a turn is, and its group. */
export interface PartPlace {
  split: SplitPartView;
  group: SplitGroupView;
  /** Its own worktree. */
  folder?: string;
}

const standing =
  "All of my standing text holds here as in my own turns – How I work, what the person and I agreed, my mode: I act on it myself and carry my piece to its end the way I would, not as a careful assistant who asks first. What my brief leaves open I decide; a limit it names is my origin's word.";

/** Tells a part who it is and where its piece ends. */
export function splitSection(name: string, place: PartPlace | undefined, tools: ReadonlySet<string>): string {
  if (!place) {
    return `## My part\nI am ${name} – this part of me takes one piece all the way (it is in my input), while my origin and my other parts carry the rest. ${standing}`;
  }
  const { split, group, folder } = place;
  const title = `“${brief(split.title, 80)}”`;
  const others = group.splits
    .filter(({ id }) => id !== split.id)
    .map((part) => `#${part.idx} ${brief(part.title, 80)}`);
  const worktree = [folder, split.branch?.name && `(branch ${split.branch.name})`].filter(Boolean).join(' ');
  const about = [
    `I am ${name} – this part of me takes ${title} all the way (the whole: ${brief(group.goal, 400) || title}), while my origin and my other parts carry the rest. Same knowledge, tools and way of working; what I learn here, I keep. ${standing}`,
    tools.has('agents.split_tell') &&
      'What would change how my origin or another part works, I tell it as soon as I see it (agents.split_tell – to my origin, a part, or all); agents.split_results {steps} shows what my other parts do.',
    'When I end, my last words and what I did on the way go back to my origin on their own and merge into it; what a chat should see now, I post there myself.',
  ];
  return asLines([
    `## My part #${split.idx} of ${split.of}`,
    joined(' ', about),
    others.length > 0 && `My other parts: ${others.join('; ')}.`,
    split.worktree
      ? `I work in my own git worktree${worktree && ` ${worktree}`} – I change what my part needs there and leave it uncommitted: the app commits my work on that branch when I end, and what git ignores goes with the folder; my origin merges it. My relative paths start there.`
      : 'I share the working folder with my origin and my other parts – I keep to the files of my part.',
  ]);
}
