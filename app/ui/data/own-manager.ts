import { computed } from '@preact/signals';
import { topManager } from '../../../common/org/top-manager.ts';
import { ownAgentList } from './company-pcs.ts';

/** Who looks after what the app itself has for this page's person. The first screen needs nobody's rank. */
export const ownManager = computed(() => topManager(ownAgentList.value));
