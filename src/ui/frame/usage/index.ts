export { subscribeCliUsage } from './cliUsage.ts';
export { UsageChipCluster } from './UsageChipCluster.tsx';
