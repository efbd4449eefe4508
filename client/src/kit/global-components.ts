import RemoveMenu from './bins/RemoveMenu.vue'
import RemoveMenu2 from './bins/RemoveMenu2.vue'
import BaseModal2 from './dialogs/BaseModal2.vue'
import CreateFolder from './dialogs/CreateFolder.vue'
import DateField from './fields/DateField.vue'
import RadioCheckboxField from './fields/RadioCheckboxField.vue'
import SelectField from './fields/SelectField.vue'
import SelectField2 from './fields/SelectField2.vue'
import TitleField from './fields/TitleField.vue'
import ToggleField from './fields/ToggleField.vue'
import DownloadFile from './files/DownloadFile.vue'
import DownloadFolder from './files/DownloadFolder.vue'
import FavSwitch from './files/FavSwitch.vue'
import FilesModule from './files/FilesModule.vue'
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
import DateDisplay from './values/DateDisplay.vue'
import DetailsPane from './panes/DetailsPane.vue'
import DropDown from './panes/DropDown.vue'
import DurationDisplay from './values/DurationDisplay.vue'
import EmptyPlace from './layout/EmptyPlace.vue'
import EditBtn from './layout/EditBtn.vue'
import LoaderSpinner from './layout/LoaderSpinner.vue'
import NavOverlay from './panes/NavOverlay.vue'
import ResolutionDisplay from './values/ResolutionDisplay.vue'
import SaveCancelButtons from './layout/SaveCancelButtons.vue'
import SizeDisplay from './values/SizeDisplay.vue'
import ToggledSection from './layout/ToggledSection.vue'
import ReorderedList from './lists/ReorderedList.vue'
import AdminsAndContributorsField from './people/AdminsAndContributorsField.vue'
import AuthorField from './people/AuthorField.vue'
import AuthorTag from './people/AuthorTag.vue'
import EditAdminsAndContributorsField from './people/EditAdminsAndContributorsField.vue'
import SingleTag from './tags/SingleTag.vue'
import StatusTag from './tags/StatusTag.vue'
import TagsField from './tags/TagsField.vue'
import TagsList from './tags/TagsList.vue'

/** What the kit gives to every template. */
export const kitComponents = {
  AdminsAndContributorsField,
  AuthorField,
  AuthorTag,
  BIcon,
  BaseModal2,
  ColorInput,
  CreateFolder,
  DLabel,
  DateDisplay,
  DateField,
  DetailsPane,
  DownloadFile,
  DownloadFolder,
  DropDown,
  DurationDisplay,
  EditAdminsAndContributorsField,
  EditBtn,
  EmptyPlace,
  FavSwitch,
  FilesModule,
  LoaderSpinner,
  NavOverlay,
  NumberInput,
  RadioCheckboxField,
  RadioCheckboxInput,
  RadioSwitch,
  RangeValueInput,
  RemoveMenu,
  RemoveMenu2,
  ReorderedList,
  ResolutionDisplay,
  SaveCancelButtons,
  SearchInput,
  SelectField,
  SelectField2,
  SingleTag,
  SizeDisplay,
  StatusTag,
  TagsField,
  TagsList,
  TextInput,
  TitleField,
  ToggleField,
  ToggleInput,
  ToggledSection,
  TreskIcon,
}
