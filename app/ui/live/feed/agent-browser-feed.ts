import type { AgentBrowserFrame, AgentBrowserState } from '../../../../common/records/live-view.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { LiveViewFeed } from './live-view-feed.ts';
import { runsElsewhere } from './runs-elsewhere.ts';

/** The agents' own browsers, by the agent's id. */
export const agentBrowserFeed = new LiveViewFeed<AgentBrowserState, AgentBrowserFrame>({
  push: {
    serves: (agentId) => isPcWindow && !runsElsewhere(agentId),
    subscribe: (agentId) => rpc.call('browser.subscribe', { agentId }),
    unsubscribe: (agentId) => rpc.call('browser.unsubscribe', { agentId }),
    onState: (tell) => rpc.on('browser.view', (state) => tell(state.agentId, state)),
    onFrame: (tell) => rpc.on('browser.frame', (frame) => tell(frame.agentId, frame)),
  },
  pull: (agentId, after) => rpc.call('browser.pull', { agentId, after, maxBytes: mebibyte, waitMs: 20_000 }),
  pullPart: (agentId, at, index) => rpc.call('browser.pullPart', { agentId, at, index }),
  onOpen: (listener) => rpc.onOpen(listener),
});
