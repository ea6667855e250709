import type { DescribedStep, SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest, SideStep } from '../../common/browser/side-request.ts';
import { describeTarget } from './acting/describe-target.ts';
import { receiverOf } from './acting/enter-stored.ts';
import { newStepGroup, releaseGroup } from './acting/step-groups.ts';
import type { OpenTab } from './guard/open-tab.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';

/** What the person has to know of a step before they say yes to it. The runtime judges it, and needs it as it is. */
export async function describeStep(
  open: OpenTab,
  { steps = [] }: SideRequest,
  { tabs }: SideWork,
): Promise<SideAnswer> {
  const { tab } = open;
  const [step] = steps as [SideStep];
  const group = newStepGroup();
  try {
    if (!tab.dialog) await tab.refreshHidden();
    const target = await describeTarget({ open, group }, step);
    const others = tabs.all.filter((one) => one !== tab && one.usedAt > 0);
    const described: DescribedStep = {
      target,
      ...(await receiverOf({ open, group }, step)),
      ...(tab.dialog && { dialog: tab.dialog }),
      hidden: tab.hidden.valuesAt(tab.cdp.mainUrl),
      others: others.map(({ cdp, usedAt }) => ({ url: cdp.mainUrl, at: usedAt })),
    };
    return { ok: true, ...tabFacts(open), step: described };
  } finally {
    void releaseGroup(tab, group);
  }
}
