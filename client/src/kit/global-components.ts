import BaseModal2 from './dialogs/BaseModal2.vue'
import CreateFolder from './dialogs/CreateFolder.vue'
import DateField from './fields/DateField.vue'
import RadioCheckboxField from './fields/RadioCheckboxField.vue'
import SelectField from './fields/SelectField.vue'
import SelectField2 from './fields/SelectField2.vue'
import TitleField from './fields/TitleField.vue'
import ToggleField from './fields/ToggleField.vue'
import BIcon from './icons/BIcon.vue'
import TreskIcon from './icons/TreskIcon.vue'
import ColorInput from './inputs/ColorInput.vue'
import NumberInput from './inputs/NumberInput.vue'
import RadioCheckboxInput from './inputs/RadioCheckboxInput.vue'
import RadioSwitch from './inputs/RadioSwitch.vue'
import RangeValueInput from './inputs/RangeValueInput.vue'
import SearchInput from './inputs/SearchInput.vue'
import TextInput from './inputs/TextInput.vue'
import ToggleInput from './inputs/ToggleInput.vue'
import DLabel from './layout/DLabel.vue'
import DateDisplay from './layout/DateDisplay.vue'
import DurationDisplay from './layout/DurationDisplay.vue'
import EditBtn from './layout/EditBtn.vue'
import LoaderSpinner from './layout/LoaderSpinner.vue'
import ResolutionDisplay from './layout/ResolutionDisplay.vue'
import SaveCancelButtons from './layout/SaveCancelButtons.vue'
import SizeDisplay from './layout/SizeDisplay.vue'
import ToggledSection from './layout/ToggledSection.vue'

/** What the kit gives to every template. */
export const kitComponents = {
  BIcon,
  BaseModal2,
  ColorInput,
  CreateFolder,
  DLabel,
  DateDisplay,
  DateField,
  DurationDisplay,
  EditBtn,
  LoaderSpinner,
  NumberInput,
  RadioCheckboxField,
  RadioCheckboxInput,
  RadioSwitch,
  RangeValueInput,
  ResolutionDisplay,
  SaveCancelButtons,
  SearchInput,
  SelectField,
  SelectField2,
  SizeDisplay,
  TextInput,
  TitleField,
  ToggleField,
  ToggleInput,
  ToggledSection,
  TreskIcon,
}
