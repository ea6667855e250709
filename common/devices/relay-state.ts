/** How one phone is linked with this PC, and what it has moved each way since `since`. */
export interface PhoneTraffic {
  deviceId: string;
  name: string;
  via?: 'direct' | 'relay';
  direct: number;
  relay: number;
  since: number;
  /** It has moved more through the meeting server today than its share. */
  overShare?: true;
}

/** How this PC stands with the meeting server. */
export interface RelayState {
  status: 'off' | 'connecting' | 'connected' | 'error';
  url?: string;
  /** Only while it is not connected. */
  error?: string;
  /** Why no new tunnel opens today: its daily budget is used up, or it relays nothing. */
  held?: 'quota' | 'off';
  /** How many linked PCs are at the meeting server. */
  peersOnline?: number;
  /** The PCs whose traffic goes through it now. */
  relayed?: string[];
  phones?: PhoneTraffic[];
  /** The meeting server that ships with this app. */
  meet?: { program: string; file: string };
}
