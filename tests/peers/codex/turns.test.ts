import { turnFlows } from '../engines/turn-flows.ts';
import { codexPeer } from './codex-peer.ts';

turnFlows(codexPeer);
