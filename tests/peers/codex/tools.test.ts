import { toolFlows } from '../engines/tool-flows.ts';
import { codexPeer } from './codex-peer.ts';

toolFlows(codexPeer);
