import { signal } from '@preact/signals';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';

/** In the phone's app: how it stands with its company, and the companies that it links to. */
export const phoneProfile = signal<{ status: string; companies: MenuSection } | null>(null);
