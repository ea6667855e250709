/** How this PC stands with the meeting server. */
export interface RelayState {
  status: 'connected' | 'off' | 'connecting' | (string & {});
  error?: string;
  /** Why its fallback tunnel is closed: "quota" when today's budget is used up. */
  held?: string;
  /** `relay` is the bytes that went through the tunnel today. */
  phones?: { name: string; relay: number; overShare?: boolean }[];
}
