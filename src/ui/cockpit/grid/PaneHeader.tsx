import { displayNameFor, terminalTraits } from '@halvek/adapters/specs';
import { formatTokens } from '@halvek/shared/domain/economy';
import type { Pane } from '@halvek/shared/domain/pane';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { Check, Copy, History, Maximize2, Minimize2, Sparkles, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, IconButton, RequestButton, StatusDot, useCopy } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { hasEnded } from '../terminal/quickInput.ts';
import { scrollTerminalToTop } from '../terminal/terminals.ts';

interface PaneHeaderProps {
  pane: Pane;
  accent: string;
  maximized: boolean;
  onClose: () => Promise<unknown>;
  onToggleMaximize: () => void;
}

export function PaneHeader({ pane, accent, maximized, onClose, onToggleMaximize }: PaneHeaderProps) {
  const t = useText();
  const { inputTokens, outputTokens, cacheRead, cacheWrite } = pane.metrics;
  return (
    <header className="pane-head">
      <StatusDot status={pane.status} />
      {hasEnded(pane) ? (
        <span className="pane-over">{t('pane.over')}</span>
      ) : (
        <span className="hidden-text">{t(`pane.status.${pane.status}`)}</span>
      )}
      <Badge accent={accent}>
        {pane.engine === 'halvek' ? (
          <>
            <Sparkles className="icon" />
            {t('pane.halvekLabel')}
          </>
        ) : (
          (pane.agentLabel ?? displayNameFor(pane.adapter))
        )}
      </Badge>
      <span className="pane-index">{pane.index}</span>
      <CopyLabel label={pane.label} />
      <span className="grow" />
      <span className="pane-figures">
        <span className={`token-chip ${outputTokens > 0 ? 'online' : ''}`}>
          {formatTokens(inputTokens)} {formatTokens(outputTokens)}
          <i className="dot dot-4" />
        </span>
        <span className="only-wide">
          R{formatTokens(cacheRead)} · W{formatTokens(cacheWrite)}
        </span>
        <Cost pane={pane} />
      </span>
      <span className="pane-buttons">
        <HeaderButton
          label={t('pane.history')}
          onClick={() => scrollTerminalToTop(pane.id)}
          disabled={pane.engine === 'browser'}
        >
          <History className="icon" />
        </HeaderButton>
        <HeaderButton label={t(maximized ? 'pane.restore' : 'pane.maximize')} onClick={onToggleMaximize}>
          {maximized ? <Minimize2 className="icon" /> : <Maximize2 className="icon" />}
        </HeaderButton>
        <RequestButton
          small
          danger
          label={t('pane.close')}
          icon={<X className="icon" />}
          request={({ currentTarget }) => {
            // The press has also chosen this pane, whose terminal took the keyboard: it would look as if they wrote there.
            currentTarget.focus();
            return onClose();
          }}
        />
      </span>
    </header>
  );
}

interface HeaderButtonProps {
  label: string;
  onClick: () => void;
  danger?: boolean;
  disabled?: boolean;
  testId?: string;
  children: ReactNode;
}

function HeaderButton({ testId, ...props }: HeaderButtonProps) {
  return <IconButton small data-testid={testId} {...props} />;
}

function CopyLabel({ label }: { label: string }) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  return (
    <button type="button" className="pane-name" title={t('pane.copyLabel')} onClick={() => copy(label)}>
      <span className="cut">{label}</span>
      {isCopied ? <Check className="icon online" /> : <Copy className="icon" />}
    </button>
  );
}

/** What the pane spent. Under a subscription it is an estimate of what the same work would have cost. */
function Cost({ pane }: { pane: Pane }) {
  const t = useText();
  const billing = useApp((state) => state.billing);
  const usd = formatUsd(pane.metrics.usd);
  if (pane.engine === 'real' && terminalTraits(pane.adapter).hidesCost) {
    return (
      <span className="pane-cost" title={t('pane.costUnknown', { agent: displayNameFor(pane.adapter) })}>
        $?
      </span>
    );
  }
  if (billing?.mode !== 'subscription' || pane.adapter !== 'claude') {
    const { isEstimated } = pane.metrics;
    return (
      <span className="pane-cost" title={isEstimated && t('pane.costEstimated')}>
        {isEstimated && '~'}
        {usd}
      </span>
    );
  }
  const plan = billing.plan ?? '';
  return (
    <span
      className="pane-cost"
      title={t('pane.costSubscription', { plan: plan.slice(0, 1).toUpperCase() + plan.slice(1) })}
    >
      ~{usd}
    </span>
  );
}
