import { useEffect, useState } from 'react';
import { Button, SearchField } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { type JourneyFilters, NO_FILTERS } from './useJourney.ts';

const TYPING_PAUSE_MS = 250;

/** The box keeps its own text, so that a key press doesn't draw the board. */
export function Filters({
  filters,
  onChange,
}: {
  filters: JourneyFilters;
  onChange: (filters: JourneyFilters) => void;
}) {
  const t = useText();
  const [typed, setTyped] = useState<string | null>(null);
  useEffect(() => {
    if (typed === null) return;
    const timer = setTimeout(() => {
      onChange({ ...filters, query: typed });
      setTyped(null);
    }, TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed, filters, onChange]);
  const reset = () => {
    setTyped(null);
    onChange(NO_FILTERS);
  };
  return (
    <>
      <SearchField
        label={t('bots.journey.board.search')}
        maxLength={200}
        value={typed ?? filters.query}
        onChange={setTyped}
      />
      <label className="row">
        <input
          type="checkbox"
          checked={filters.dueOnly}
          onChange={({ target }) => onChange({ ...filters, dueOnly: target.checked })}
        />
        {t('bots.journey.board.dueOnly')}
      </label>
      {(filters.dueOnly || filters.query.trim() !== '') && (
        <Button onClick={reset}>{t('bots.journey.board.reset')}</Button>
      )}
    </>
  );
}
