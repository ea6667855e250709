import type { CliProvider } from '../models/coding-agents.ts';
import type { AccountProvider } from '../models/providers.ts';

export interface DetectedCli {
  provider: CliProvider;
  path?: string;
  version?: string;
  /** Absent when the CLI's answer could not be read. */
  loggedIn?: boolean;
  method?: string;
  dismissed?: boolean;
}

export interface DetectedServer {
  provider: AccountProvider;
  baseUrl: string;
  models: string[];
  dismissed?: boolean;
}

/** A plan login on this PC that the person may take or decline. */
export interface LoginOffer {
  key: string;
  provider: CliProvider;
  where: 'this-pc' | 'other-company';
  email?: string;
  declined?: boolean;
}

/** What this PC already has for reaching models. */
export interface DetectionReport {
  clis: DetectedCli[];
  localServers: DetectedServer[];
  tailscale?: { running: boolean; dnsName?: string };
  /** The names of the key variables that are set, never their values. */
  envKeys: string[];
  checkedAt: number;
  found: LoginOffer[];
}
