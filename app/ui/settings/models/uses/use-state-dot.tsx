import type { ModelUseEntry } from '../../../../../common/records/model-use-entry.ts';

const looks = {
  ready: { title: 'Ready', tone: 'ok' },
  setup: { title: 'Needs one step', tone: 'warn' },
  off: { title: 'Off', tone: 'default' },
};

/** Without a state the answer is still on its way. */
export function UseStateDot({ state }: { state?: ModelUseEntry['state'] }) {
  if (!state) return <span class="state-dot" />;
  const { title, tone } = looks[state];
  return <span class={`state-dot tone-${tone}`} role="img" aria-label={title} title={title} />;
}
