import type { ComponentChildren } from 'preact';
import type { Route } from '../../foundation/routes/route.ts';
import type { HeaderProps } from '../header/frame-header.tsx';

export interface View {
  /** A view keeps its state while its key stays the same. */
  key: string;
  body: ComponentChildren;
  /** Absent when the view draws its own. */
  header?(): HeaderProps;
}

export interface PhoneView extends View {
  /** A detail over a list: it hides the tab bar, and draws its own header. */
  pushed?: boolean;
  /** The name of the route's view when absent. */
  title?: string;
  /** Where the top bar's arrow leads; a view with one hides the tab bar. */
  back?: 'tasks' | 'settings';
  /** What a swipe to the right on a message does. */
  reply?: { can(messageId: string): boolean; start(messageId: string): void };
  /** A swipe to the left opens the chat's tabs. */
  hasArea?: boolean;
}

/** What one area of the app shows for each of its routes. */
export interface Area {
  /** The chat list when absent. */
  sidebar?(route: Route): View;
  main(route: Route): View;
  phone(route: Route): PhoneView;
}
