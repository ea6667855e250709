import type { AppAttrs } from '../../../../common/blocks/message/app-attrs.ts';

/** The finished mini-app of an agent's message. Mini-apps do not run yet. */
export function MiniAppFrame({ attrs }: { messageId: string; index: number; attrs: AppAttrs }) {
  return <p class="muted">{attrs.title ?? 'This mini-app'} can’t be shown here yet.</p>;
}
