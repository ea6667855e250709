import type { SideStepAction } from '../../../common/browser/side-request.ts';

interface StepKind {
  /** What it has to name: a ref or a point, a ref, or neither. */
  needs: 'place' | 'ref' | 'nothing';
  /** What reaches the page. Before a press or a key, whoever judges the step sees what lies under it. */
  by: 'press' | 'keys' | 'other';
  /** What it leaves in a field may be secret; a page that it leaves may hold what the person wrote. */
  effect: 'enters' | 'leaves' | 'other';
}

export const stepKinds: Record<SideStepAction, StepKind> = {
  click: { needs: 'place', by: 'press', effect: 'other' },
  double_click: { needs: 'place', by: 'press', effect: 'other' },
  right_click: { needs: 'place', by: 'press', effect: 'other' },
  drag: { needs: 'place', by: 'press', effect: 'other' },
  hover: { needs: 'place', by: 'other', effect: 'other' },
  fill: { needs: 'ref', by: 'other', effect: 'enters' },
  select: { needs: 'ref', by: 'other', effect: 'enters' },
  type: { needs: 'nothing', by: 'keys', effect: 'enters' },
  press: { needs: 'nothing', by: 'keys', effect: 'other' },
  check: { needs: 'ref', by: 'other', effect: 'other' },
  uncheck: { needs: 'ref', by: 'other', effect: 'other' },
  scroll: { needs: 'nothing', by: 'other', effect: 'other' },
  scroll_into_view: { needs: 'ref', by: 'other', effect: 'other' },
  back: { needs: 'nothing', by: 'other', effect: 'leaves' },
  forward: { needs: 'nothing', by: 'other', effect: 'leaves' },
  reload: { needs: 'nothing', by: 'other', effect: 'leaves' },
};
