export { Alert } from './Alert.tsx'
export { AmountField, NumberField } from './AmountField.tsx'
export { Badge, type BadgeTone } from './Badge.tsx'
export { BottomSheet } from './BottomSheet.tsx'
export {
  Button,
  ButtonLink,
  ChipButton,
  DirChevron,
  IconButton,
  IconCaption,
  SquareButton,
  spokenName,
} from './Button.tsx'
export { Card, DonePanel, Notice } from './Card.tsx'
export { ChipLine, ChoiceCards, ChoiceChips, FilterChip, Tabs, toggled } from './Choices.tsx'
export { CnicField } from './CnicField.tsx'
export { DataTable, figureSide, type TableColumn } from './DataTable.tsx'
export { DeviceIcon } from './DeviceIcon.tsx'
export { onEnter } from './enter.ts'
export { Facts } from './Facts.tsx'
export { Figure, Figures, FittingNumber, ShareBar } from './Figures.tsx'
export { Form, SaveButton, type Write } from './Form.tsx'
export { focusFirstField, isAtDesk } from './firstField.ts'
export { HelpButton, WithHelp } from './HelpButton.tsx'
export { ImeiField } from './ImeiField.tsx'
export { FieldLabel, LabelledInput } from './LabelledInput.tsx'
export { LabelledSelect } from './LabelledSelect.tsx'
export { BottomBar, Column, Columns } from './Layout.tsx'
export { LinkButton } from './LinkButton.tsx'
export { CardList, ListRow } from './ListRow.tsx'
export { EmptyNote, ErrorNote, LoadingRows, LoadState, type WayOn } from './LoadState.tsx'
export { balanceTone, MoneyAmount, PartyBalance } from './MoneyAmount.tsx'
export { MoreRows } from './MoreRows.tsx'
export { leadTo } from './missing.ts'
export { Checkbox, OnOff, Switch } from './OnOff.tsx'
export { OwnerPinField } from './OwnerPinField.tsx'
export { PageHeader } from './PageHeader.tsx'
export { PhoneField } from './PhoneField.tsx'
export { QuickAdd } from './QuickAdd.tsx'
export { SearchBox } from './SearchBox.tsx'
export { KeyValueRow, Section } from './Section.tsx'
export { SegmentedChoice } from './SegmentedChoice.tsx'
export { StepsBar } from './StepsBar.tsx'
export { isSheetOpen } from './sheetStack.ts'
export { Text } from './Text.tsx'
export { DateField, TextArea, TextField, TimeField } from './TextField.tsx'
export { type Tone, tints } from './tones.ts'
export { VirtualRows, VirtualTiles } from './VirtualRows.tsx'
