import type { WebFacts } from './element-facts.ts';
import type { ToldText } from './told-text.ts';

/** What the browser connected to for a page. */
export interface PageServer {
  address: string;
  port: number;
}

export interface SideTabLine {
  id: string;
  /** Of a site that is closed to the agent, its name alone. */
  url: ToldText;
  title: ToldText;
  /** The person looks at it. */
  active: boolean;
  /** The agent that opened it, by name. */
  by?: string;
}

/** What a step would touch, and what the person must know before they say yes to it. */
export interface DescribedStep {
  /** Nothing, too, while the page asks something in a window of its own. */
  target: WebFacts | null;
  dialog?: { type: string; message: string };
  /** What stands in secret fields. The person, and the agent that is refused, read the page without it. */
  hidden: string[];
  /** The host that gets what the step enters; empty when nobody can say. */
  host: string;
  /** Others to which its form would hand it. */
  formHosts: string[];
  /** When other tabs were last used, by their address. */
  others: { url: string; at: number }[];
}

/** What comes of a request to the websites in the app's window. */
export interface SideAnswer {
  ok: boolean;
  tab?: string;
  url?: ToldText;
  title?: ToldText;
  /** Nothing for a page that stood there before anybody looked. */
  server?: PageServer;
  text?: ToldText;
  /** Since this agent last looked. */
  changes?: ToldText;
  error?: ToldText;
  /** It stopped because the person uses the tab. */
  personActive?: true;
  /** The tab, or the part of its page that the step would reach, shows this site, which is not open to the agent. */
  closedSite?: string;
  /** That site is only a part of the tab's page. */
  closedFrame?: true;
  /** It was not read, since its words call it secret: the person may allow that. */
  closedField?: string;
  humanCheck?: true;
  /** How many steps ran to their end. */
  done?: number;
  /** The next one failed, and may have had its effect all the same. */
  mayHaveRun?: true;
  /** The next one would have reached another page than the one it was judged on, so it has to be judged again. */
  unjudged?: true;
  /** The rest of the steps would have taken too long for one call. */
  timeUp?: true;
  step?: DescribedStep;
  /** As base64. */
  image?: { data: string; mime: string; width: number; height: number };
  tabs?: SideTabLine[];
}
