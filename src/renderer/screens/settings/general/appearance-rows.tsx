/*
 * Edits the accent, the radiance and the texture of the window. Each control sends back a whole
 * appearance, copied from the current one with a single part changed. A swatch does so at once,
 * while a slider keeps its moves to itself and sends the value when it is let go.
 */
import { useState } from 'react'
import type { Appearance } from '../../../../shared/settings/settings.ts'
import {
  ACCENT_PRESETS,
  accentToHex,
  RADIANCE_STEP,
  TEXTURE_STEP_MAX,
} from '../../../foundation/appearance/index.ts'
import { COPY } from '../../../foundation/copy/index.ts'
import { Slider } from '../../../foundation/kit/choices/slider.tsx'
import { Swatch } from '../../../foundation/kit/choices/swatch.tsx'
import { StatusText } from '../../../foundation/kit/feedback/status-text.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { radianceValueLabel, textureValueLabel } from './slider-words.ts'

const TEXT = COPY.customize.sections.settings
/**
 * The hex colour is also the React key and the mark of the chosen swatch, so two presets must not
 * come out as the same colour.
 */
const SWATCHES = ACCENT_PRESETS.map(accent => ({ accent, color: accentToHex(accent) }))

interface AppearanceRowsProps {
  appearance: Appearance
  /**
   * Takes the complete appearance and not a part of it. A caller that left out the spread would
   * lose the other choices, the scheme among them.
   */
  onChange: (appearance: Appearance) => void
}

export function AppearanceRows({ appearance, onChange }: AppearanceRowsProps) {
  // Accents are compared as hex colours, so an equal accent in another object still counts as
  // chosen. When no preset has this colour, no swatch is pressed.
  const chosenColor = accentToHex(appearance.accent)
  return (
    <>
      <SettingsRow
        {...TEXT.rows.colors}
        control={
          <fieldset aria-label={TEXT.presetsLabel} className="-mr-1 flex gap-0.5">
            {SWATCHES.map(({ accent, color }, index) => (
              <Swatch
                key={color}
                label={TEXT.presetSwatch(index + 1)}
                color={color}
                pressed={color === chosenColor}
                onPress={() => onChange({ ...appearance, accent })}
              />
            ))}
          </fieldset>
        }
      />
      <SliderRow
        title={TEXT.radiance}
        description="How strongly the accent tints the window background."
        saved={appearance.radiance}
        max={1}
        step={RADIANCE_STEP}
        wordFor={radianceValueLabel}
        onSave={radiance => onChange({ ...appearance, radiance })}
      />
      <SliderRow
        title={TEXT.texture}
        description="Subtle dots behind the app only. Higher values make the grid coarser."
        saved={appearance.texture.step}
        max={TEXTURE_STEP_MAX}
        step={1}
        wordFor={textureValueLabel}
        onSave={step => onChange({ ...appearance, texture: { type: 'dots', step } })}
      />
    </>
  )
}

/**
 * The max and step are not named by SliderRow. They reach the Slider through the rest of the
 * props.
 */
interface SliderRowProps {
  title: string
  description: string
  saved: number
  max: number
  step: number
  wordFor: (value: number) => string
  onSave: (value: number) => void
}

/** Its word follows every move, but it saves only when it is let go. At rest it shows what is saved. */
function SliderRow({ title, description, saved, wordFor, onSave, ...slider }: SliderRowProps) {
  // Undefined means that the slider is at rest. Zero is a real position, which is why the next
  // line uses ?? and not ||: moved to 0 from a saved 8, it shows 0.
  const [moved, setMoved] = useState<number>()
  const value = moved ?? saved

  // A slider let go where it began saves nothing. Dropping the move then hands the display back to
  // the saved value, so the row follows the settings again, also when they change elsewhere.
  function commit(): void {
    if (value !== saved) onSave(value)
    setMoved(undefined)
  }

  // The same word stands beside the title and in aria-valuetext, so a screen reader says
  // 'Balanced' and not 0.5.
  return (
    <SettingsRow
      title={title}
      description={description}
      control={<StatusText>{wordFor(value)}</StatusText>}
      note={
        <Slider
          {...slider}
          aria-label={title}
          aria-valuetext={wordFor(value)}
          value={value}
          onChange={setMoved}
          onCommit={commit}
        />
      }
    />
  )
}
