import type { AgentBrowserFrame, AgentBrowserState } from '../../../common/records/live-view.ts';
import { FramePuller } from '../../pane/live/frame-puller.ts';
import type { Services } from '../../services.ts';
import { afterTakeover } from '../takeover/after-takeover.ts';
import { BrowserLiveView } from './browser-live-view.ts';
import { seenOn } from './seen-on.ts';

export type BrowserPull = FramePuller<AgentBrowserState, AgentBrowserFrame>;

export function startBrowserView(services: Services): BrowserLiveView {
  services.browsers.takeovers.onEnd((end) => {
    services.pointers.forgetPeople(end.agentId);
    void afterTakeover(services, end);
  });
  return new BrowserLiveView(services);
}

/** The same pictures for viewers that cannot be told of them. */
export function browserPull({ browserView, bus, clock }: Services): BrowserPull {
  return new FramePuller(
    {
      watch: (agentId) => browserView.watch(agentId),
      current: (agentId) => browserView.current(agentId),
      onChange: (agentId, changed) => {
        const ofAgent = (event: { agentId: string }) => event.agentId === agentId && changed();
        const stops = [bus.on('browser.view', ofAgent), bus.on('browser.frame', ofAgent)];
        return () => {
          for (const stop of stops) stop();
        };
      },
      on: seenOn,
    },
    clock,
  );
}
