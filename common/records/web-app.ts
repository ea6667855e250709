/** A phone or browser of the owner's. */
export interface WebAppDevice {
  id: string;
  name: string;
  createdAt: number;
  lastSeenAt?: number;
  notifications: boolean;
}

/** Where phones and browsers reach the company, and which do. */
export interface WebAppState {
  enabled: true;
  urls: string[];
  secure: boolean;
  devices: WebAppDevice[];
  pushReady: boolean;
  vapidPublicKey?: string;
}

/** What a browser needs to know before it asks for notifications. */
export interface PushConfig {
  pushReady: boolean;
  vapidPublicKey?: string;
  subscribed: boolean;
  /** Why this PC can send none. */
  reason?: string;
}
