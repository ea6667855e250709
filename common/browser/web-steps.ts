/** What a step of an agent does to a web page, in its own browser and in the person's websites. */
interface WebStep {
  /** What reaches the page; "look" changes nothing there. */
  by: 'click' | 'drag' | 'keys' | 'field' | 'address' | 'look';
  /** What it has to name: an element or a point, an element, or neither. */
  needs: 'place' | 'element' | 'nothing';
  /** Whether it may send, publish or pay, and so is judged. "by words": that depends on the key or the text. */
  commits: 'yes' | 'by words' | 'no';
  /** What it leaves in a field may be secret. */
  enters: boolean;
}

/** Whoever reads, judges or takes a step goes by this table. */
export const webSteps = {
  click: { by: 'click', needs: 'place', commits: 'yes', enters: false },
  double_click: { by: 'click', needs: 'place', commits: 'yes', enters: false },
  // Some pages act as soon as any button of the mouse goes down.
  right_click: { by: 'click', needs: 'place', commits: 'yes', enters: false },
  drag: { by: 'drag', needs: 'place', commits: 'yes', enters: false },
  hover: { by: 'look', needs: 'place', commits: 'no', enters: false },
  fill: { by: 'field', needs: 'element', commits: 'by words', enters: true },
  select: { by: 'field', needs: 'element', commits: 'yes', enters: true },
  upload: { by: 'field', needs: 'element', commits: 'yes', enters: false },
  // The driver ticks a box with a click.
  check: { by: 'click', needs: 'element', commits: 'yes', enters: false },
  uncheck: { by: 'click', needs: 'element', commits: 'yes', enters: false },
  type: { by: 'keys', needs: 'nothing', commits: 'yes', enters: true },
  press: { by: 'keys', needs: 'nothing', commits: 'by words', enters: false },
  scroll: { by: 'look', needs: 'nothing', commits: 'no', enters: false },
  scroll_into_view: { by: 'look', needs: 'element', commits: 'no', enters: false },
  back: { by: 'address', needs: 'nothing', commits: 'no', enters: false },
  forward: { by: 'address', needs: 'nothing', commits: 'no', enters: false },
  reload: { by: 'address', needs: 'nothing', commits: 'no', enters: false },
} as const satisfies Record<string, WebStep>;

export type WebStepAction = keyof typeof webSteps;

/** Whether the pointer presses what lies there. */
export function pressesPlace(action: WebStepAction): boolean {
  const { by, needs } = webSteps[action];
  return needs === 'place' && by !== 'look';
}
