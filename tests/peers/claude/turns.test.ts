import { turnFlows } from '../engines/turn-flows.ts';
import { claudePeer } from './claude-peer.ts';

turnFlows(claudePeer);
