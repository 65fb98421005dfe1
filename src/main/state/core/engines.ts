import type { OvixPort } from '../../ovix/port.ts';
import type { ContextEnginePort, ContextHooks } from '../contextFeed/ports.ts';
import type { EvidencePort, EvolutionServicePort } from '../evolutionFeed/ports.ts';
import type { BridgePort, IntegrationMcpPort, MaestroPanesPort, MaestroSay, UserSay } from '../maestro/ports.ts';
import type { MissionWatchdogPort, QaRecoveryPort, MissionUsageSamplerPort } from '../maestro/supervision.ts';
import type { CliDetector, CliTracer } from '../models/clis.ts';
import type { MemoryGovernorPort } from '../panes/memory.ts';
import type { PluginReconciler } from '../pluginHost/runtime.ts';
import type { BrowserPaneService } from '../../browser/service.ts';
import type { RunningServicesPort } from '../workspaces/appUrl.ts';
import type { SkillFolders } from '../workspaces/skillCopy.ts';

/** The assistant's agent. */
interface HalvekPort {
  onPaneClosed(paneId: string): void;
  onWorkspaceClosed(workspaceId: string): void;
  shutdown(): Promise<void>;
}

/**
 * The services that the start attaches to the state after creating it. While one is null, the state does without it;
 * others that read the field say in their own words that it is not available.
 */
export class Engines {
  contextEngine: ContextEnginePort | null = null;
  evidence: EvidencePort | null = null;
  evolutionService: EvolutionServicePort | null = null;
  hasEvolutionEngine = false;
  browser: BrowserPaneService | null = null;
  halvek: HalvekPort | null = null;
  halvekRealtime: { shutdown(): Promise<void> } | null = null;
  memoryGovernor: MemoryGovernorPort | null = null;
  bridge: BridgePort | null = null;
  maestroPanes: MaestroPanesPort | null = null;
  integrationMcp: IntegrationMcpPort | null = null;
  watchdog: MissionWatchdogPort | null = null;
  qaRecovery: QaRecoveryPort | null = null;
  missionUsageSampler: MissionUsageSamplerPort | null = null;
  cliDetector: CliDetector | null = null;
  cliTracer: CliTracer | null = null;
  maestroSay: MaestroSay | null = null;
  userSay: UserSay | null = null;
  /** While it is enabled, the maestro is told to leave the model of a new pane open. */
  decisionEngine: { enabled(): boolean } | null = null;
  /** The language of the computer, such as "pt-PT". */
  systemLocale = 'en';
  /** Held for others: the state itself never calls them. */
  ovix: OvixPort | null = null;
  runningServices: RunningServicesPort | null = null;
  integrations: PluginReconciler | null = null;
  pluginViews: PluginReconciler | null = null;
  skills: SkillFolders | null = null;

  attachContextEngine(engine: ContextEnginePort | null): void {
    this.contextEngine = engine;
  }
  attachBrowser(service: BrowserPaneService): void {
    this.browser = service;
  }
  attachHalvek(agent: HalvekPort): void {
    this.halvek = agent;
  }
  attachHalvekRealtime(service: { shutdown(): Promise<void> }): void {
    this.halvekRealtime = service;
  }
  attachMemoryGovernor(governor: MemoryGovernorPort): void {
    this.memoryGovernor = governor;
  }
  attachCliDetector(detect: CliDetector, trace: CliTracer | null = null): void {
    this.cliDetector = detect;
    this.cliTracer = trace;
  }
  attachMaestroSay(sink: MaestroSay): void {
    this.maestroSay = sink;
  }
  attachUserSay(sink: UserSay): void {
    this.userSay = sink;
  }
  attachOvix(port: OvixPort | null): void {
    this.ovix = port;
  }
  attachRunningServices(services: RunningServicesPort | null): void {
    this.runningServices = services;
  }
  attachSkills(store: SkillFolders): void {
    this.skills = store;
  }
  attachPluginIntegrations(host: PluginReconciler): void {
    this.integrations = host;
  }
  attachPluginViews(views: PluginReconciler): void {
    this.pluginViews = views;
  }

  /** Tells the context engine of something. Its failure is logged and never reaches the caller. */
  ctxHook(tell: (hooks: ContextHooks) => void): void {
    if (!this.contextEngine) return;
    try {
      tell(this.contextEngine.hooks);
    } catch (error) {
      console.error('[contextEngine] hook failed:', error);
    }
  }

  /** Tells the collector of evidence on agents. Its failure is logged, too. */
  evoHook(tell: (evidence: EvidencePort) => void): void {
    if (!this.evidence) return;
    try {
      tell(this.evidence);
    } catch (error) {
      console.error('[evolution] evidence hook failed:', error);
    }
  }

  evoHookService(tell: (service: EvolutionServicePort) => void): void {
    if (!this.evolutionService) return;
    try {
      tell(this.evolutionService);
    } catch (error) {
      console.error('[evolution] service hook failed:', error);
    }
  }
}
